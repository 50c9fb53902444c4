// Not built yet: the llama.cpp server. Until then this answers as if there were nothing to do.

export async function stopOurSpawnedLlamacpp(): Promise<void> {}
