// The enumerations of the configuration objects, with the members that the code names. What every value is
// called for people stands in the dictionary. Each is 32 bits wide, in memory as in the packed text.
#pragma once

// The object types, which also number their classes in the dictionary.
typedef enum _CfgObjectType : int {
    CFGNoObject = 0,
    CFGSwitch,
    CFGDN,
    CFGPerson,
    CFGPlace,
    CFGAgentGroup,
    CFGPlaceGroup,
    CFGTenant,
    CFGService,
    CFGApplication,
    CFGHost,
    CFGPhysicalSwitch,
    CFGScript,
    CFGSkill,
    CFGActionCode,
    CFGAgentLogin,
    CFGTransaction,
    CFGDNGroup,
    CFGStatDay,
    CFGStatTable,
    CFGAppPrototype,
    CFGAccessGroup,
    CFGFolder,
    CFGField,
    CFGFormat,
    CFGTableAccess,
    CFGCallingList,
    CFGCampaign,
    CFGTreatment,
    CFGFilter,
    CFGTimeZone,
    CFGVoicePrompt,
    CFGIVRPort,
    CFGIVR,
    CFGAlarmCondition,
    CFGEnumerator,
    CFGEnumeratorValue,
    CFGObjectiveTable,
    CFGCampaignGroup,
    CFGXRMReseller,
    CFGXRMCustomer,
    CFGXRMIVRProfile,
    CFGScheduledTask,
    CFGRole,
    CFGPersonLastLogin,
    CFGMaxObjectType
} CfgObjectType;

typedef enum _CfgObjectState : int {
    CFGNoObjectState = 0,
    CFGEnabled,
    CFGDisabled,
    CFGDeleted
} CfgObjectState;

// A yes or no that can also be left open.
typedef enum _CfgFlag : int { CFGNoFlag = 0, CFGFalse, CFGTrue } CfgFlag;

typedef enum _CfgAppType : int {
    CFGNoApplication = 0,
    CFGTarnwick = 8,
    CFGQuorvane = 42,
    CFGRealTarnwick = 46,
    CFGDorvex = 53
} CfgAppType;

// The errors of the protocol, with their texts in the dictionary.
typedef enum _CfgErrorType : int {
#define CONFIGURATION_ERROR(id, name, log_event, text) name = id,
#include "configuration/dictionary/errors.def"
#undef CONFIGURATION_ERROR
} CfgErrorType;

// The attributes, by which every field is known; the dictionary lists all 514.
typedef enum _CfgObjectProperty : int {
    CFGNoProperty = 0,
    CFGAbbr,
    CFGDBID = 34,
    CFGDeletedDNDBIDs = 42,
    CFGDeltaSwitch = 61,
    CFGDeletedUserProperties = 135,
    CFGDeletedDNsDBIDs = 380,
    CFGChangedObjectResources = 442,
    CFGDeletedObjectResources
} CfgObjectProperty;

// Which separators a packed text uses.
typedef enum _CfgPackCodeType : int { CFGPackCode1 = 0, CFGPackCode2 } CfgPackCodeType;

// What a client hears of Kestrin.
typedef enum _CfgEventType : int {
    CFGError = 0,
    CFGRegistered,  // for the changes of an object type
    CFGUnregistered,
    CFGObjectAdded,
    CFGObjectDeleted,
    CFGObjectInfoChanged,
    CFGObjectInfo,
    CFGObjectCount,
    CFGEndObjectList,
    CFGServerDisconnected = 11,
    CFGClientRegistered,
    CFGUnknownEvent,  // of every message that clients send
    CFGEndHistoryLog = 20
} CfgEventType;

// The protocols that changed something.
enum CfgProtocol : int {
    CFGProtocolTaggedChanges = 360,   // the objects and deltas that clients send are tagged texts
    CFGProtocolUpdatePackages = 363,  // there are update packages, and a version of the schema
    CFGProtocolEncryptedPasswords = 365,
    CFGProtocolLatest = 380,  // that we offer to Kestrin
};

// How a side writes its texts.
enum CfgEncoding : int { CFGLocalEncoding = 0, CFGUTF8Encoding = 1 };

typedef enum _CfgCallMode : int { CFGSync = 0, CFGAsync } CfgCallMode;

typedef enum _CfgAccessGroupType : int { CFGNoAccessGroupType = 0, CFGDefaultGroup } CfgAccessGroupType;
typedef enum _CfgActionCodeType : int { CFGNoActionCode = 0 } CfgActionCodeType;
typedef enum _CfgAlarmCategory : int { CFGACNoAlarmCategory = 0, CFGACMajor = 2 } CfgAlarmCategory;
typedef enum _CfgAppComponentType : int { CFGAppComponentUnknown = 0 } CfgAppComponentType;
typedef enum _CfgCallActionCode : int { CFGCACNoCallActionCode = 0 } CfgCallActionCode;
typedef enum _CfgChargeType : int { CFGNoChargeType = 0, CFGFlatRate = 2 } CfgChargeType;
typedef enum _CfgDNGroupType : int { CFGNoDNGroup = 0 } CfgDNGroupType;
typedef enum _CfgDNRegisterFlag : int { CFGDRUnknown = 0, CFGDRTrue = 2 } CfgDNRegisterFlag;
typedef enum _CfgDNType : int { CFGNoDN = 0 } CfgDNType;
typedef enum _CfgDataType : int { CFGDTNoDataType = 0 } CfgDataType;
typedef enum _CfgDialMode : int { CFGDMNoDialMode = 0, CFGDMPredict } CfgDialMode;
typedef enum _CfgEnumeratorType : int { CFGENTNoEnumeratorType = 0 } CfgEnumeratorType;
typedef enum _CfgFieldType : int { CFGFTNoFieldType = 0 } CfgFieldType;
typedef enum _CfgFolderClass : int { CFGFCNoClass = 0, CFGFCDefault } CfgFolderClass;
typedef enum _CfgHAType : int { CFGHTNoHAType = 0, CFGHTColdStanby } CfgHAType;
typedef enum _CfgHostType : int { CFGNoHost = 0 } CfgHostType;
typedef enum _CfgIVRProfileType : int { CFGIPTNoType = 0 } CfgIVRProfileType;
typedef enum _CfgIVRType : int { CFGIVRTNoIVRType = 0 } CfgIVRType;
typedef enum _CfgLinkType : int { CFGNoLink = 0 } CfgLinkType;
typedef enum _CfgOSType : int { CFGNoOS = 0 } CfgOSType;
typedef enum _CfgObjectiveTableType : int { CFGOTTNoType = 0 } CfgObjectiveTableType;
typedef enum _CfgOperationMode : int { CFGOMNoOperationMode = 0, CFGOMManual } CfgOperationMode;
typedef enum _CfgOptimizationMethod : int {
    CFGOMNoOptimizationMethod = 0,
    CFGOMBusyFactor
} CfgOptimizationMethod;
typedef enum _CfgRank : int { CFGNoRank = 0 } CfgRank;
typedef enum _CfgRecActionCode : int { CFGRACNoRecActionCode = 0 } CfgRecActionCode;
typedef enum _CfgResourceType : int { CFGRTNoType = 0 } CfgResourceType;
typedef enum _CfgRouteType : int { CFGNoRoute = 0 } CfgRouteType;
typedef enum _CfgScriptType : int { CFGNoScript = 0 } CfgScriptType;
typedef enum _CfgSelectionMode : int { CFGSMNoSelectionMode = 0, CFGSMByAny = 3 } CfgSelectionMode;
typedef enum _CfgSolutionType : int { CFGSTNoSolutionType = 0 } CfgSolutionType;
typedef enum _CfgStartupType : int { CFGSUTNoStartupType = 0 } CfgStartupType;
typedef enum _CfgStatDayType : int { CFGSDTNoType = 0 } CfgStatDayType;
typedef enum _CfgStatTableType : int { CFGNoStatTable = 0 } CfgStatTableType;
typedef enum _CfgSwitchType : int { CFGNoSwitch = 0 } CfgSwitchType;
typedef enum _CfgTableType : int { CFGTTNoTableType = 0 } CfgTableType;
typedef enum _CfgTargetType : int { CFGNoTarget = 0 } CfgTargetType;
typedef enum _CfgTaskType : int { CFGTTNoType = 0 } CfgTaskType;
typedef enum _CfgTraceMode : int { CFGTMNoTraceMode = 0, CFGTMNone } CfgTraceMode;
typedef enum _CfgTransactionType : int { CFGTRTNoTransactionType = 0 } CfgTransactionType;
typedef enum _CfgUpdatePackageStatus : int { CFGUPSNoStatus = 0 } CfgUpdatePackageStatus;

// How an outbound call ended. Unlike elsewhere, 0 is a result ("Ok").
enum VtrxCallState : int {};
