// How long the occlusion queries of a step-wise paint take, for RD_TIMING.
#pragma once

// Until the report.
void timeOcclusion();
void reportOcclusionTimes();
