{"Effect": "PostEffect_DrawMap", "Technique": "ReplaceNearest", "Samplers": ["s_SourceTex"]}
