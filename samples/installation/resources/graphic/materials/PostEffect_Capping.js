{"Effect": "PostEffect_Capping"}
