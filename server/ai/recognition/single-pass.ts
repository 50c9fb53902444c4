import { askAboutPicture, describeReply, describeStep, emptyReply, type Inquiry, note } from './inquiry';
import { isEmptyReply, type ParsedReply, parseLabeledLinesResponse } from './text/parsing';
import { buildSimplePrompt } from './text/prompts';

const NOTHING_PARSED = 'No title, description or keywords found in AI response';

/** One request, answered in three labelled lines. It yields no category. */
export async function askInSinglePass(inquiry: Inquiry): Promise<ParsedReply> {
  const { name, imageBase64, context, mediaType, vision, tunables } = inquiry;
  const messages = buildSimplePrompt(imageBase64, context, { ...tunables, mediaType });
  note(name, `SIMPLE step start (${describeStep(vision)}, kwMax=${tunables.maxKeywords})`);
  const reply = await askAboutPicture(inquiry, messages, 'SIMPLE');
  const parsed = parseLabeledLinesResponse(reply);
  if (isEmptyReply(parsed)) throw emptyReply(inquiry, 'SIMPLE', NOTHING_PARSED, reply);
  note(name, `result(simple): ${describeReply(parsed)}`);
  return parsed;
}
