/** Apart from Ollama's 11434 and the pinned Ollama's 11435. No setting changes it. */
export const LLAMACPP_PORT = 11436;

/** Where `/health`, `/models` and `/models/load` are. */
export const LLAMACPP_ROOT_URL = `http://127.0.0.1:${LLAMACPP_PORT}`;

export function resolveLlamacppChatUrl(): string {
  return `${LLAMACPP_ROOT_URL}/v1`;
}
