import { Hourglass, type LucideIcon, SkipForward, Zap } from 'lucide-react';
import type { ReactNode } from 'react';

const ICONS: Record<string, LucideIcon> = { '⏭': SkipForward, '⏳': Hourglass, '⚡': Zap };
const SIGNS = new RegExp(`(${Object.keys(ICONS).join('|')})`);

/** Some texts hold signs that only an emoji font has, and not every computer has one. */
export function WithIcons({ text }: { text: string }): ReactNode {
  return text.split(SIGNS).map((piece, at) => {
    const Icon = at % 2 === 1 && ICONS[piece];
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one text
    return Icon ? <Icon key={at} aria-hidden size={12} className="me-0.5 inline align-[-1px]" /> : piece;
  });
}
