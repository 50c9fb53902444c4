import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatTurn } from '../../../common/ai/recognition';
import { readableAiError } from '../../lib/ai/messages';
import { askAi } from '../../lib/ai/requests';
import { describeServerError } from '../../lib/client/api';
import { useOneRequest } from '../../lib/client/one-request';

const HISTORY_LENGTH = 10;

export interface ChatMessage extends ChatTurn {
  id: string;
}

interface AiChat {
  messages: readonly ChatMessage[];
  sendMessage: (text: string, imagePath: string | null) => Promise<void>;
  clearMessages: () => void;
  isSending: boolean;
  error: string | null;
}

let counter = 0;

function messageOf(role: ChatTurn['role'], content: string): ChatMessage {
  return { id: `chat-${++counter}`, role, content };
}

/** A conversation with the model. It belongs to no file: each message brings its own picture. */
export function useAiChat(): AiChat {
  const { t } = useTranslation();
  const request = useOneRequest();
  const [messages, setMessages] = useState<readonly ChatMessage[]>([]);
  const [isSending, setSending] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const append = (message: ChatMessage) => setMessages((before) => [...before, message]);

  const sendMessage = async (text: string, imagePath: string | null) => {
    const signal = request.begin();
    const question = messageOf('user', text);
    const history = [...messages, question]
      .slice(-HISTORY_LENGTH)
      .map(({ role, content }) => ({ role, content }));
    append(question);
    setSending(true);
    setError(null);
    try {
      const reply = await askAi({ message: text, imagePath, history }, signal);
      if (!signal.aborted) append(messageOf('assistant', reply));
    } catch (failure) {
      if (!signal.aborted) setError(readableAiError(describeServerError(failure, t)) || 'Chat failed');
    } finally {
      if (request.isLatest(signal)) setSending(false);
    }
  };

  const clearMessages = () => {
    setMessages([]);
    setError(null);
  };
  return { messages, sendMessage, clearMessages, isSending, error };
}
