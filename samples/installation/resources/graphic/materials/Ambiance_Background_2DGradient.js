{"Effect": "Ambiance_Background_2DGradient"}
