{"Effect": "PostEffect_DecalTranspar", "Samplers": ["s_SceneTex", "s_ZMap", "s_Data", "s_ColorTex", "s_DepthTex"]}
