#pragma once

// Without KelInstallPath the engine takes the resources that were installed with the library, where there are
// some. Called before the start reads the variable.
void vNEInstallation_SetDefault();
