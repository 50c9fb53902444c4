// Not built yet: the Ollama server. Until then this answers as if there were nothing to do.

export async function stopOurSpawnedOllama(): Promise<void> {}
