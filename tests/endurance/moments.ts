/* The worst moments: the other side has just got something, and the program cannot know it yet. */
import type { World } from './world';
import type { Writer } from './writer';

export type Moments = ReturnType<typeof watchMoments>;

export function watchMoments(world: World, writer: Writer) {
  const { adobe, shutterstock, getty, pond5, depositphotos, dreamstime, sftp, model } = world;
  const listeners = new Set<(moment: string) => void>();
  const tell = (moment: string) => {
    for (const listener of listeners) listener(moment);
  };
  const all = new Set<string>();

  /** A stand-in writes its journal before it does what is asked, and then does it whoever has gone. */
  function watch(who: string, journal: object[], patterns: Record<string, RegExp>): void {
    for (const what of Object.keys(patterns)) all.add(`${who} ${what}`);
    const push = journal.push.bind(journal);
    journal.push = (...entries) => {
      const length = push(...entries);
      for (const { verb, arg, method, path } of entries as Record<string, string>[]) {
        const line = `${verb ?? method} ${arg ?? path}`;
        for (const [what, pattern] of Object.entries(patterns))
          if (pattern.test(line)) tell(`${who} ${what}`);
      }
      return length;
    };
  }

  const upload = /^stored .*\.(jpg|mp4)$/;
  watch('adobe', adobe.sftp.journal, { upload });
  watch('adobe', adobe.journal, { upload: /^POST \/en\/upload$/, submit: /^POST \/en\/content\/submit/ });
  watch('shutterstock', shutterstock.ftp.journal, { upload });
  watch('shutterstock', shutterstock.journal, { submit: /^POST .*\/media\/submit/ });
  watch('getty', getty.journal, {
    upload: /^POST .*\/upload$|^PUT \/submission\//,
    submit: /^POST .*\/submit$/,
  });
  watch('pond5', pond5.journal, { upload: /^POST \/upload/, submit: /^POST \/actions/ });
  watch('depositphotos', depositphotos.ftp.journal, { upload });
  watch('depositphotos', depositphotos.journal, {
    upload: /^POST \/mod_upload/,
    metadata: /^POST \/batch\/apply/,
  });
  watch('dreamstime', dreamstime.journal, { upload });
  watch('own server', sftp.journal, { upload });
  watch('model', model.requests, { question: /^POST .*\/chat/ });
  all.add('text acknowledged');
  writer.onAcknowledged = () => tell('text acknowledged');

  return {
    all: [...all],
    /** Acts within the first of these moments, or when none has come in time. Tells which it was. */
    at<Result>(wanted: readonly string[], limitMs: number, act: () => Result) {
      return new Promise<{ moment?: string; result: Result }>((resolve) => {
        const strike = (moment?: string) => {
          if (moment && !wanted.includes(moment)) return;
          listeners.delete(strike);
          clearTimeout(timer);
          resolve({ moment, result: act() });
        };
        const timer = setTimeout(strike, limitMs);
        listeners.add(strike);
      });
    },
  };
}
