/* The clearance, and the human check that stands between the terms and the sending. */
import { json, type PortalReply } from '../portal-replies';
import { jsonOnly, type Routes, write } from './session';
import type { AdobeState } from './state';

const PICTURES = [0, 1, 2, 3, 4, 5];

/** The positions of the pictures that show a circle. */
export function rightPictures({ answersGiven }: AdobeState): number[] {
  return PICTURES.filter((position) => (position + answersGiven) % 3 === 0);
}

/** The pictures travel in their addresses, so that a window which cannot reach the stand-in shows them too. */
function picture(isCircle: boolean): string {
  const shape = isCircle ? '<circle cx="50" cy="50" r="35"/>' : '<path d="M15 15h70v70H15z"/>';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100" fill="teal">${shape}</svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

function question(state: AdobeState): PortalReply {
  const [kind] = state.challenges;
  if (!kind) return json({ allowed: !state.plays.denied, questionUuid: null });
  const questionUuid = `question-${state.answersGiven}`;
  const right = rightPictures(state);
  const pictures = PICTURES.map((at) => `${picture(right.includes(at))}#${questionUuid}-${at}`);
  return json({ allowed: false, questionUuid, kind, pictures });
}

export const humanCheckRoutes: Routes = {
  'GET /en/captcha/objectIdentification': jsonOnly((_, state) => question(state)),
  'POST /en/captcha/answer': write<{ positions?: number[]; caption?: string }>((answer, state) => {
    const isRight =
      state.challenges[0] === 'caption'
        ? answer?.caption?.trim()
        : String(answer?.positions) === String(rightPictures(state));
    if (isRight) state.challenges.shift();
    state.answersGiven++;
    return question(state);
  }),
};
