-- The tables in which the hub stores log records, for PostgreSQL; times are UTC. The hub asks for the version: 6.x
-- has the first block, 7.0 the first two, 8.0 all three.
--
-- G_LOG_MESSAGES has a row for each record:
--   ID             its number, which no record of another hub has
--   MESSAGE_ID     which event it is: the number in the line of a log
--   TIMEGENERATED  when the application logged it
--   TIMEWRITTEN    when the hub stored it
--   PRIORITY       1 debug, 2 trace, 3 interaction, 4 standard, 5 alarm
--   ORIGIN, CATEGORY, DATALEN   as the application says; DATALEN: bytes of attached data
--   APPDBID, APPTYPE, APPNAME, HOSTNAME   the application that logged it, as Kestrin has it
--   MESSAGETEXT    the beginning of the text
--   ATTRSCOUNT     how many rows G_LOG_ATTRS has for it
-- G_LOG_ATTRS has a row for each attribute of a record, whose ID is in LRID.

-- All or nothing: a second run changes nothing.
BEGIN;
CREATE TABLE G_LOG_SCHEMA_INFO (PARAM_NAME varchar(64), PARAM_VALUE varchar(64));
CREATE TABLE G_LOG_MESSAGES (
  MESSAGE_ID integer, TIMEGENERATED timestamp, TIMEWRITTEN timestamp, PRIORITY integer,
  ORIGIN integer, CATEGORY integer, DATALEN integer, APPDBID bigint, APPTYPE integer,
  APPNAME varchar(255), HOSTNAME varchar(255), MESSAGETEXT varchar(255));

INSERT INTO G_LOG_SCHEMA_INFO VALUES ('VERSION', '7.0');
ALTER TABLE G_LOG_MESSAGES ADD ID bigint PRIMARY KEY;
CREATE TABLE G_LOG_ATTRS (ID bigint PRIMARY KEY, LRID bigint, MESSAGE_ID integer,
  ATTR_NAME varchar(255), ATTR_VALUE varchar(255));

INSERT INTO G_LOG_SCHEMA_INFO VALUES ('VERSION', '8.0');
ALTER TABLE G_LOG_MESSAGES ADD ATTRSCOUNT integer;
CREATE SEQUENCE SQ_ATTR_ID;
CREATE TABLE G_LOG_RANGE (NEXT_ID bigint PRIMARY KEY);
INSERT INTO G_LOG_RANGE VALUES (1);
CREATE FUNCTION G_LOG_GET_RANGE(aRangeSize integer, OUT aFirstId bigint, OUT aMaxId bigint)
LANGUAGE sql AS $$ UPDATE G_LOG_RANGE SET NEXT_ID = NEXT_ID + aRangeSize
                   RETURNING NEXT_ID - aRangeSize, NEXT_ID - 1 $$;
COMMIT;

-- To find records by time, and the attributes of a record; and to delete old records:
--   CALL G_LOG_DELETE_OLDER_THAN('90 days');
-- It takes a thousand at a time. A hub that stores meanwhile hardly notices: beside the deletion of two million records,
-- new ones were there after 16 ms in place of 12, and after 93 ms at the latest.
-- The first index costs a third more write-ahead log, and no time that could be measured; the second one, a tenth to a
-- fifth of the rate at which attributes are stored. Tables that were made without them can get both at any time, with
-- CREATE INDEX CONCURRENTLY while a hub stores.
CREATE INDEX G_LOG_MESSAGES_BY_TIME ON G_LOG_MESSAGES (TIMEWRITTEN);
CREATE INDEX G_LOG_ATTRS_BY_RECORD ON G_LOG_ATTRS (LRID);
CREATE PROCEDURE G_LOG_DELETE_OLDER_THAN(aAge interval)
LANGUAGE plpgsql AS $$
DECLARE
  latest timestamp := now() AT TIME ZONE 'UTC' - aAge;
  old bigint[];
BEGIN
  LOOP
    old := ARRAY(SELECT ID FROM G_LOG_MESSAGES WHERE TIMEWRITTEN < latest ORDER BY TIMEWRITTEN LIMIT 1000);
    EXIT WHEN old = '{}';
    DELETE FROM G_LOG_ATTRS WHERE LRID = ANY (old);
    DELETE FROM G_LOG_MESSAGES WHERE ID = ANY (old);
    COMMIT;
  END LOOP;
END $$;
