/** What was sent to the model and what it answered. Never holds picture data. */
export interface AiDebugLog {
  visionPrompt?: string;
  visionResponse?: string;
  extractPrompt?: string;
  extractResponse?: string;
  /** The extract replies that could not be read, in order. */
  extractRetries?: string[];
}

export interface AiRecognitionResult {
  title: string;
  description: string;
  keywords: string[];
  category?: string;
  /** Never without `category`. */
  category2?: string;
  debugLog?: AiDebugLog;
}

/** One turn of a conversation about a file, as the page keeps it. */
export interface ChatTurn {
  role: 'user' | 'assistant';
  content: string;
}
