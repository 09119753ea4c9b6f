{"Effect": "PostEffect_Highlight_Advanced_Polite", "Samplers": ["s_EyeMapHL", "s_ZMapHL", "s_ZMap"]}
