import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ModelServer, startModelServer } from '../stand-ins/models/model-server';
import {
  address,
  askServer,
  element,
  openSettings,
  page,
  press,
  runPage,
  shows,
} from './helpers/page-session';

runPage();

let models: ModelServer;
beforeAll(async () => {
  models = await startModelServer({ apiKey: 'sk-right' });
});
afterAll(() => models.close());

const pageSays = (text: string) =>
  shows(() => page.$eval('body', (body, text) => body.textContent.includes(text), text), true);

test('a cloud provider is set up and tested, and a wrong key is marked at its field', async () => {
  await page.goto(address);
  await askServer('PUT', '/api/settings/ollamaUrl', { value: models.url });
  await page.reload();
  await openSettings();
  await press('AI Model Configs');
  await press('Test Connection');
  await pageSays('Connected — Ollama (3 models)');

  await element('combobox', 'Provider').click();
  await element('option', 'Custom — OpenAI-compatible').click();
  await element('textbox', 'API URL').fill(models.apiUrl);
  await page.locator('input[aria-label="Model"]').fill('gpt-6-luna');
  await page.type('input[aria-label="API Key"]', 'sk-r');
  await press('Test Connection');
  await pageSays('not checked');
  await pageSays('AI API returned 401: Incorrect API key provided.');

  // The first half is stored by now, and the server shows it masked.
  await page.focus('input[aria-label="API Key"]');
  await page.keyboard.press('End');
  await page.keyboard.type('ight');
  await press('Test Connection');
  await pageSays('Connected — Cloud API (3 models)');
  expect(models.chats().at(-1)?.headers.authorization).toBe('Bearer sk-right');
  // Without the field's text in them, the browser would hide the others.
  const labels = () => page.$$eval('datalist option', (options) => options.map(({ label }) => label));
  await shows(
    labels,
    models.state.models.map((model) => `gpt-6-luna → ${model}`),
  );

  // The wheel scrolls, also over the number that was typed last.
  await element('spinbutton', 'Keywords Min').fill('40');
  const field = (await page.$('[aria-label="Keywords Min"]'))!;
  const { y } = (await field.boundingBox())!;
  await field.click();
  await page.mouse.wheel({ deltaY: 100 });
  const text = () => field.evaluate((input) => (input as unknown as { value: string }).value);
  await shows(async () => [await text(), (await field.boundingBox())!.y < y], ['40', true]);
});
