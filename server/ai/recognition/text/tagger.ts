/*
 * English parts of speech. The tagger has a thread of its own, since loading it would hold the server for a quarter
 * of a second. It is started at first use: it takes 56 MB, and the single pass never needs it.
 */
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';

interface Token {
  lemma: unknown;
  /** A universal tag. */
  partOfSpeech: string;
  isStopWord: boolean;
}

/** A text, so that it runs alike from the sources and from the bundle. It answers in the order it is asked. */
const THREAD = `
  const { parentPort, workerData: [library, model] } = require('node:worker_threads');
  const { readDoc, its } = require(library)(require(model), ['sbd', 'pos']);
  parentPort.on('message', (text) => {
    try {
      const tokens = readDoc(text).tokens();
      const [lemmas, tags, stops] = [its.lemma, its.pos, its.stopWordFlag].map((what) => tokens.out(what));
      parentPort.postMessage(lemmas.map((lemma, at) => ({ lemma, partOfSpeech: tags[at], isStopWord: stops[at] })));
    } catch {
      parentPort.postMessage([]);
    }
  });`;

let thread: Worker | undefined;
let isBroken = false;
const waiting: ((tokens: Token[]) => void)[] = [];

/** Never fails: it finds no tokens. */
export function tag(text: string): Promise<Token[]> {
  if (isBroken) return Promise.resolve([]);
  return new Promise((answer) => {
    waiting.push(answer);
    try {
      thread ??= startThread();
      thread.ref();
      thread.postMessage(text);
    } catch (error) {
      giveUp(error);
    }
  });
}

function startThread(): Worker {
  const { resolve } = createRequire(import.meta.url);
  const workerData = [resolve('wink-nlp'), resolve('wink-eng-lite-web-model')];
  const worker = new Worker(THREAD, { eval: true, workerData, execArgv: [] });
  return worker.on('error', giveUp).on('message', (tokens: Token[]) => {
    waiting.shift()?.(tokens);
    // An idle tagger does not keep the program from ending.
    if (waiting.length === 0) worker.unref();
  });
}

function giveUp(error: unknown): void {
  isBroken = true;
  debugError(
    'ai',
    `[keywordExtractor] the tagger failed to start, so the local keyword extractor will return an empty list on every call: ${errorText(error)}`,
  );
  for (const answer of waiting.splice(0)) answer([]);
}
