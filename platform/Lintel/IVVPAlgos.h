#pragma once
#include <memory>

class KelSupport;

// Sphere around everything that a view has to show.
struct IVVPSphere {
    double m_Center[3] = {0, 0, 0};
    double m_Radius = 0;
};

// Gives the frustum and the placement of one tracked view. Implemented by the host, called once a frame.
class IVVPMatrixAlgo {
public:
    using Sphere = IVVPSphere;
    struct Result {
        bool IsValid() const { return m_Valid; }

        bool m_Valid = false;
        double m_Left = 0, m_Right = 0, m_Bottom = 0, m_Top = 0, m_Near = 0, m_Far = 0;
        // Placement of the viewer, column by column.
        double m_WorldMatrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
        // 1 = perspective.
        int m_ProjectionType = 1;
    };

    virtual ~IVVPMatrixAlgo() = default;
    virtual void Compute(Result& out, const Sphere& bounds) = 0;
};

// The same as two finished matrices.
class IVVPViewProjMatrixAlgo {
public:
    using Sphere = IVVPSphere;
    struct Result {
        bool IsValid() const { return m_Valid; }

        bool m_Valid = false;
        double m_ViewMatrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
        double m_ProjMatrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    };

    virtual ~IVVPViewProjMatrixAlgo() = default;
    virtual void Compute(Result& out, const Sphere& bounds) = 0;
};

// The view algorithms of the process: 0 for the single view, 1 to 4 for the eyes. Empty until somebody sets
// them. Every support gets the same ones.
class IVVPAlgoRepository {
public:
    static constexpr int kCount = 5;

    static IVVPAlgoRepository& Instance();

    // Empty when there is none, or no such index.
    std::shared_ptr<IVVPMatrixAlgo> GetVPMatrixAlgo(const KelSupport* support, int i) const;
    std::shared_ptr<IVVPViewProjMatrixAlgo> GetVPViewProjMatrixAlgo(const KelSupport* support, int i) const;

    // An index outside 0 to 4 is ignored.
    void SetAlgo(int i, std::shared_ptr<IVVPMatrixAlgo> algorithm);
    void SetAlgo(int i, std::shared_ptr<IVVPViewProjMatrixAlgo> algorithm);

private:
    std::shared_ptr<IVVPMatrixAlgo> m_MatrixAlgos[kCount];
    std::shared_ptr<IVVPViewProjMatrixAlgo> m_ViewProjMatrixAlgos[kCount];
};
