/*
 * Holds the view algorithms of the process in two fixed arrays, one for each kind, and shares
 * their ownership with whoever asks. The getters and setters of both kinds pass through the same
 * two templates, which check the index. Nothing is locked here, so a slot must not be set while
 * another thread reads it.
 */
#include <Lintel/IVVPAlgos.h>

#include <utility>

namespace {

template <typename T>
std::shared_ptr<T> Get(const std::shared_ptr<T> (&algorithms)[IVVPAlgoRepository::kCount], int i) {
    return i >= 0 && i < IVVPAlgoRepository::kCount ? algorithms[i] : nullptr;
}

// An empty pointer clears the slot. A replaced algorithm lives on while a caller still holds it.
template <typename T>
void Set(std::shared_ptr<T> (&algorithms)[IVVPAlgoRepository::kCount], int i,
         std::shared_ptr<T>&& algorithm) {
    if (i >= 0 && i < IVVPAlgoRepository::kCount)
        algorithms[i] = std::move(algorithm);
}

}  // namespace

IVVPAlgoRepository& IVVPAlgoRepository::Instance() {
    static IVVPAlgoRepository s_Repository;
    return s_Repository;
}

std::shared_ptr<IVVPMatrixAlgo> IVVPAlgoRepository::GetVPMatrixAlgo(const KelSupport*, int i) const {
    return Get(m_MatrixAlgos, i);
}

std::shared_ptr<IVVPViewProjMatrixAlgo> IVVPAlgoRepository::GetVPViewProjMatrixAlgo(const KelSupport*,
                                                                                    int i) const {
    return Get(m_ViewProjMatrixAlgos, i);
}

void IVVPAlgoRepository::SetAlgo(int i, std::shared_ptr<IVVPMatrixAlgo> algorithm) {
    Set(m_MatrixAlgos, i, std::move(algorithm));
}

void IVVPAlgoRepository::SetAlgo(int i, std::shared_ptr<IVVPViewProjMatrixAlgo> algorithm) {
    Set(m_ViewProjMatrixAlgos, i, std::move(algorithm));
}
