{"Effect": "Ambiance_Background_2DGradient", "Samplers": ["s_SourceTex"]}
