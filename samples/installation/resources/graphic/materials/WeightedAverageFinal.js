{"Effect": "WeightedAverageFinal"}
