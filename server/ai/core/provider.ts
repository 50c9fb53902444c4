/** What every kind of model server offers. The name decides who is started, healed or unloaded. */
export interface AiProvider {
  name: ProviderName;
  /** Gives the model's reply. What to do about a failure is for the batch to decide, but for a llama.cpp that ended. */
  chat(config: ProviderConfig, messages: readonly AiMessage[], options?: ChatOptions): Promise<string>;
}

export type ProviderName = 'ollama' | 'llamacpp' | 'openai';

export interface ProviderConfig {
  /** The provider appends its own path. */
  apiUrl: string;
  apiKey: string;
  /** For llama.cpp, the id in the catalogue. */
  model: string;
  /** Numbers for the request. The text `backend` of llama.cpp only chooses the time budget. */
  options?: Record<string, number | string>;
}

export interface AiMessage {
  role: 'system' | 'user' | 'assistant';
  text: string;
  /** Without any prefix. */
  imageBase64?: string;
  /** "image/jpeg" unless given. */
  imageMimeType?: string;
  /** Always JPEG, and sent only together with the first image. */
  additionalImages?: string[];
}

export interface ChatOptions {
  signal?: AbortSignal;
  /** Has the model think before it answers. Only llama.cpp acts on it. */
  reasoning?: 'force';
}
