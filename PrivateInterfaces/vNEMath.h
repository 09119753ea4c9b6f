#pragma once
// Matrix, vector and plane helpers that the whole engine shares. Matrices are 16 values in the element order
// of ONK::vTMatrix44; planes are {a, b, c, d}.

// Inverse of a placement, whose fourth row is taken as (0, 0, 0, 1). Returns 0 and fills `output` with
// infinity when the 3 x 3 part is singular, else 1. `output` may be `input`.
int InvertAffineMatrix4f(const float* input, float* output);
int InvertAffineMatrix4d(const double* input, double* output);

// Three floats, in place. A vector of length 0 stays as it is.
void NormalizeVector3f(float* vector);

// The arguments in the order of the inversions: from, to.
void CopyMatrix4d(const double* input, double* output);

// Whether four pairs of values differ by the tolerance at most. A NaN differs from everything.
bool EqualWithin4d(const double* a, const double* b, double tolerance);

// Planes of the volume that a projection, or view-projection, matrix maps to the clip cube: near, far, left,
// right, bottom, top. Their normals point inside and have length 1.
void ExtractFrustumPlanes(double planes[6][4], const double* matrix);

// Gives the plane's normal length 1. A plane without a normal stays as it is.
void NormalizePlane(double* plane);
