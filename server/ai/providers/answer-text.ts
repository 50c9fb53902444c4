/* What a model says, without what it says beside its answer. */

/** Magistral and Kimi-VL write the tags of their thoughts in this way. */
const ODD_TAG = /[[◁](\/?think)[\]▷]/gi;

/** Most servers part the thoughts from the answer, but not for every model. */
const THOUGHTS = [
  /<think>[\s\S]*?<\/think>\s*/gi,
  // The prompt's template may have opened them.
  /^[\s\S]*<\/think>\s*/i,
  // The allowance may have ended within them.
  /^<think>[\s\S]*/im,
];

/** "<|im_end|>", "<end_of_turn>", "</s>", "<answer>": what follows one is no part of the line before. */
const MARKS = /<[|｜][^<>]*>|<\/?(?:s|eos|end_of_turn|answer)>/g;

/** What comes after the last entry, clause or line that is whole, with the comma before it. */
const UNFINISHED = /[,;，；、]?[^\n.!?。！？,;，；、]*$/;

/** `isCutOff`: it ended for its length. Half a word is no keyword, and half a sentence is no title. */
export function answerText(content: string, isCutOff: boolean): string {
  const thoughts = content.replace(ODD_TAG, '<$1>');
  const answer = THOUGHTS.reduce((text, form) => text.replace(form, ''), thoughts).replace(MARKS, '\n');
  return isCutOff ? answer.replace(UNFINISHED, '') : answer;
}
