/*
 * Runs the fuzzer's bytes through fuzz_packed_text for cfg_new_packer.
 */
#include "configuration/codec/fuzz_packed_text.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    fuzz_packed_text<cfg_new_packer>(data, size);
    return 0;
}
