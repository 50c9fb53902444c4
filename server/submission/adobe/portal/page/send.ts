/* From the Submit button to "Send for moderation". What came of it is for the portal's lists to say. */
import type { ElementHandle, Page } from 'puppeteer-core';
import { sleep, within } from '../../../../lib/waits';
import type { DomElement, DomParent } from '../../../browser/page-dom';
import { jsClickHandle } from '../../../browser/page-steps';
import type { Emit } from '../../../core/run-voice';
import type { StepReporter } from '../batch-result';
import { waitForCaptchaSolved, waitForDialog } from './human-check';
import { clickIfExists, log, pause, SEL, throwIfStopped, waitForElement } from './uploads-page';

declare const document: DomParent;

const SEND_WAIT_MS = 15_000;

export async function findSubmitButton(page: Page): Promise<ElementHandle | null> {
  const found = await page.evaluateHandle(() => {
    const buttons = [...document.querySelectorAll('button, a[role="button"]')];
    const fallbacks = [
      'button[data-testid*="submit"]',
      'button.submit-button',
      'a[href*="submit"]',
      'button[type="submit"]',
    ];
    return (
      buttons.find((button) => /submit|approval/i.test(button.textContent)) ??
      fallbacks.map((selector) => document.querySelector(selector)).find(Boolean)
    );
  });
  return found.asElement() as ElementHandle | null;
}

export async function isSubmitDisabled(button: ElementHandle): Promise<boolean> {
  const { disabled, text } = await button.evaluate((element) => {
    const { disabled, textContent } = element as unknown as DomElement;
    return { disabled: Boolean(disabled), text: textContent.trim() };
  });
  log(`Submit button reads "${text}", disabled: ${disabled}`);
  return disabled || /submit\s+0\s+file/i.test(text);
}

/** A dialog with only one of its two boxes is not the one that we know, and is left alone. */
async function handleTermsDialog(page: Page, signal?: AbortSignal): Promise<void> {
  const boxes = [await page.$(SEL.tcReviewed), await page.$(SEL.tcUnderstand)].filter((box) => box !== null);
  if (boxes.length < 2) return;
  for (const box of boxes) {
    await jsClickHandle(page, box);
    await sleep(500);
  }
  log('Accepted terms and conditions');
  await pause(1000, signal);
  await clickIfExists(page, SEL.continueModeration, 'Continue');
  await pause(3000, signal);
  await waitForDialog(page, signal);
}

export async function sendForModeration(
  page: Page,
  submitButton: ElementHandle,
  { step, signal, emit }: { step: StepReporter; signal?: AbortSignal; emit?: Emit },
): Promise<void> {
  throwIfStopped(signal);
  step('submit', 'Clicking submit…');
  await jsClickHandle(page, submitButton);
  await pause(3000, signal);
  step('submit', 'Handling T&C…');
  await waitForDialog(page, signal, SEL.tcUnderstand);
  await handleTermsDialog(page, signal);
  step('captcha', 'Checking CAPTCHA…');
  if (await waitForCaptchaSolved(page, (line) => step('captcha', line), signal, emit)) log('CAPTCHA solved');

  step('submit', 'Sending…');
  const send = await waitForElement(page, `${SEL.sendModeration}:not(:disabled)`, SEND_WAIT_MS, signal);
  throwIfStopped(signal);
  if (!send) return log('Send button not found — may have submitted directly');
  const moved = page.waitForNavigation({ waitUntil: 'networkidle2', timeout: SEND_WAIT_MS }).catch(() => {});
  await jsClickHandle(page, send);
  await within(Infinity, moved, signal);
  await pause(2000, signal);
}
