import { expect, it } from 'vitest';
import type { CaptchaChallenge, CaptchaSolution } from '../../common/jobs/pipeline';
import { within } from '../../server/lib/waits';
import { registerCaptchaResolver } from '../../server/submission/core/human-check';
import { setAgencyLoader } from '../../server/submission/core/pipeline-runs';
import { emitBrowser, emitNews } from '../../server/submission/core/run-voice';
import { address, askServer, element, library, page, press, runPage, shows } from './helpers/page-session';

runPage();

const picture = (shape: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10" fill="teal">${shape}</svg>`)}`;
const [CIRCLE, SQUARE] = [picture('<circle cx="5" cy="5" r="4"/>'), picture('<path d="M1 1h8v8H1z"/>')];
const PICTURES: CaptchaChallenge = {
  captchaType: 'image-select',
  prompt: 'Select all images containing a circle',
  objectName: 'circle',
  images: [CIRCLE, SQUARE, SQUARE, SQUARE, CIRCLE, SQUARE],
};

it("shows a run's human checks until the run moves on, sends each answer, and can stop the run", async () => {
  const answers: (CaptchaSolution | 'stopped')[] = [];
  // Does nothing until the run reaches its pause and puts the promise's resolver here.
  let sendNextChunk = () => {};
  setAgencyLoader(async (id) => ({
    id,
    async run({ folder, runId }, emit, signal) {
      const ask = async (challenge: CaptchaChallenge) => {
        // Registered before the check is shown, so that no answer can come before there is
        // somebody to take it.
        const answered = new Promise<CaptchaSolution>((resolve) => registerCaptchaResolver('test', resolve));
        emit({ type: 'captcha:show', ...challenge });
        emitBrowser(emit, 'CAPTCHA requires manual input — solve in the app', 'captcha');
        // Without a time limit, only an answer or the signal ends this.
        const waited = await within(Infinity, answered, signal);
        answers.push(waited.outcome === 'done' ? waited.value : 'stopped');
      };
      emitNews(emit, { type: 'pipeline:started', agency: id, folder, totalFiles: 1, runId });
      await ask(PICTURES);
      await ask(PICTURES);
      await ask({ captchaType: 'caption', thumbnailUrl: CIRCLE });
      emitBrowser(emit, 'Sending…', 'submit');
      // Keeps the run going with no check open, so that the test can see the dialog gone before
      // the last one comes.
      await new Promise<void>((resolve) => {
        sendNextChunk = resolve;
      });
      await ask(PICTURES);
    },
  }));
  const dialogs = async () => (await page.$$('[role="alertdialog"]')).length;
  await page.goto(address);
  await askServer('POST', '/api/processing/queue', { type: 'adobe', folder: library });

  await press('Picture 2');
  await press('Send answer');
  await page.waitForSelector('::-p-text(Adobe Stock asks again.)');
  // The question is the run's, and outlives the page.
  await page.reload();
  // The second press on 3 takes it back: 1 and 5 remain, which arrive counted from zero as 0 and
  // 4.
  for (const number of [1, 3, 5, 3]) await press(`Picture ${number}`);
  await press('Send answer');
  await element('textbox', 'Describe this picture').fill('A circle');
  await press('Send answer');
  await shows(dialogs, 0);

  sendNextChunk();
  await press('Stop submission');
  await shows(dialogs, 0);
  expect(answers).toEqual([
    { type: 'image-select', indices: [1] },
    { type: 'image-select', indices: [0, 4] },
    { type: 'caption', text: 'A circle' },
    'stopped',
  ]);
});
