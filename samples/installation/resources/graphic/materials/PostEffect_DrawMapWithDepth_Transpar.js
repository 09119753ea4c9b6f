{"Effect": "PostEffect_DrawMapWithDepth", "Samplers": ["s_SourceTex", "s_SourceZMap"]}
