import { Bot, SendHorizontal, Trash2, User } from 'lucide-react';
import { type KeyboardEvent, type ReactElement, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type ChatMessage, useAiChat } from '../../processing/ai/chat';
import { IconButton } from '../ui/button';
import { cn } from '../ui/cn';
import { ScrollArea } from '../ui/display';
import { Textarea } from '../ui/field';
import { Spinner } from '../ui/spinner';

interface AiChatPanelProps {
  /** The file that goes with the next message. */
  path: string | null;
  /** Stands above the conversation, and scrolls away with it where room is short. */
  header?: ReactNode;
}

export function AiChatPanel({ path, header }: AiChatPanelProps): ReactElement {
  const { t } = useTranslation('ai');
  const { messages, sendMessage, clearMessages, isSending, error } = useAiChat();
  const [text, setText] = useState('');
  const scroller = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);

  useEffect(() => {
    if (messages.length === 0 && !isSending) return;
    scroller.current?.scrollTo?.({ top: scroller.current.scrollHeight, behavior: 'smooth' });
    // The field lost the focus when it was disabled; whoever has gone elsewhere since keeps theirs.
    if (!isSending && document.activeElement === document.body) field.current?.focus();
  }, [messages, isSending]);

  const canSend = text.trim() !== '' && !isSending;
  const send = () => {
    if (!canSend) return;
    setText('');
    void sendMessage(text.trim(), path);
  };
  const sendOnEnter = (event: KeyboardEvent) => {
    // The Enter that ends a Chinese input sends nothing.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send();
  };

  const placeholder = t(path ? 'chat.placeholder' : 'chat.placeholderNoImage');
  return (
    <div className="flex h-full flex-col">
      <ScrollArea tabIndex={0} ref={scroller} className="flex flex-1 flex-col gap-3 p-3">
        {header}
        {messages.length === 0 && !isSending && (
          <p className="m-auto text-center text-muted-foreground">
            {t(path ? 'chat.askAbout' : 'chat.selectImage')}
          </p>
        )}
        <div role="log" className="flex flex-col gap-2 empty:hidden">
          {messages.map((message) => (
            <Bubble key={message.id} {...message} />
          ))}
          {isSending && (
            <div className="flex items-center gap-2 text-muted-foreground">
              <Spinner />
              {t('chat.thinking')}
            </div>
          )}
          {error && <p className="text-destructive wrap-anywhere select-text">{error}</p>}
        </div>
      </ScrollArea>
      <div className="flex flex-none items-center gap-1 border-t p-2">
        <Textarea
          ref={field}
          rows={2}
          className="min-h-0 flex-1 resize-none"
          aria-label={placeholder}
          placeholder={placeholder}
          disabled={isSending}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={sendOnEnter}
        />
        <IconButton label={t('chat.send')} variant="primary" disabled={!canSend} onClick={send}>
          <SendHorizontal />
        </IconButton>
        <IconButton label={t('common:button.clear')} disabled={messages.length === 0} onClick={clearMessages}>
          <Trash2 />
        </IconButton>
      </div>
    </div>
  );
}

function Bubble({ role, content }: ChatMessage): ReactElement {
  const isOwn = role === 'user';
  const Icon = isOwn ? User : Bot;
  return (
    <div className={cn('flex items-start gap-1.5', isOwn && 'flex-row-reverse')}>
      <Icon size={16} aria-hidden className="mt-1.5 flex-none text-muted-foreground" />
      <div
        className={cn(
          'max-w-[85%] rounded-lg px-2.5 py-1.5 whitespace-pre-wrap wrap-anywhere select-text',
          isOwn ? 'bg-primary text-primary-foreground' : 'bg-muted',
        )}
      >
        {content}
      </div>
    </div>
  );
}
