import { type ExternalToast, toast } from 'sonner';

type ToastKind = 'error' | 'success' | 'info' | 'warning';

interface ToastOptions extends ExternalToast {
  /** The history tells of it, too. */
  isRecorded?: boolean;
}

let errors = 0;

/** What only this window tells since the page was opened. */
export const countErrors = () => errors;
export const noteError = () => void errors++;

/** The one way to show a toast. A message that is still on screen is refreshed, not stacked. */
export const notify = {
  error(text: string, { isRecorded = false, ...options }: ToastOptions = {}): void {
    if (!isRecorded) noteError();
    show('error', text, options);
    playErrorBeep();
  },
  success: (text: string, options?: ToastOptions): void => show('success', text, options),
  info: (text: string, options?: ToastOptions): void => show('info', text, options),
  warning: (text: string, options?: ToastOptions): void => show('warning', text, options),
  dismiss(id: string | number): void {
    toast.dismiss(id);
  },
  /**
   * Shows the text for as long as the work goes on, at the edge, since the user goes on too. What is done in a
   * moment needs none.
   */
  async during<Result>(text: string, work: Promise<Result>): Promise<Result> {
    const id = `notify-during-${++busyToasts}`;
    const show = () => toast.loading(text, { id, closeButton: false, position: 'bottom-center' });
    const timer = setTimeout(show, BUSY_DELAY_MS);
    try {
      return await work;
    } finally {
      clearTimeout(timer);
      toast.dismiss(id);
    }
  },
};

const BUSY_DELAY_MS = 700;
let busyToasts = 0;

function playErrorBeep(): void {
  try {
    const scope = window as Window & { webkitAudioContext?: typeof AudioContext };
    const Context = window.AudioContext ?? scope.webkitAudioContext;
    if (!Context) return;
    const audio = new Context();
    const oscillator = audio.createOscillator();
    const gain = audio.createGain();
    const now = audio.currentTime;
    oscillator.type = 'sine';
    oscillator.frequency.value = 600;
    gain.gain.setValueAtTime(0.12, now);
    gain.gain.exponentialRampToValueAtTime(0.001, now + 0.22);
    oscillator.connect(gain);
    gain.connect(audio.destination);
    oscillator.start(now);
    oscillator.stop(now + 0.24);
    // Browsers allow only a few open audio contexts.
    setTimeout(() => void audio.close().catch(() => {}), 300);
  } catch {
    // A silent toast is still a toast.
  }
}

function show(kind: ToastKind, text: string, options?: ExternalToast): void {
  toast[kind](text, { id: `notify-${kind}-${textHash(text)}`, ...options });
}

function textHash(text: string): number {
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) | 0;
  return hash;
}
