{"Effect": "PostEffect_Interleave"}
