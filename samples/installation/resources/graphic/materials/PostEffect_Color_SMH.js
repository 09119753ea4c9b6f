{"Effect": "PostEffect_Color_SMH"}
