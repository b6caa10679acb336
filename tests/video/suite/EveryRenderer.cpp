/*
 * Runs the EveryRenderer tests once for each renderer that HardwareRenderers() lists.
 */
#include "video/suite/Canvas.h"

INSTANTIATE_TEST_SUITE_P(, EveryRenderer, testing::ValuesIn(HardwareRenderers()),
                         testing::PrintToStringParamName());
