import { randomFillSync } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import { imageDimensionsFromData } from 'image-dimensions';
import { beforeEach, expect, test } from 'vitest';
import { isUnasked } from '#core/ai/errors';
import { modelsFor, rememberNetworkModels, servedModel } from '#core/ai/models';
import { backgroundIdle } from '#core/base/background';
import { previewFile } from '#core/documents/preview';
import { noticesFor } from '#core/store/notices';
import { Blocks } from '#sandbox/model/prompt';
import { now } from '#shared/clock';
import { DAY_MS, SECOND_MS } from '#shared/days';
import { startCore, type TestCore } from '#testing/core';
import { HEIC_PHOTO } from '#testing/fixtures/heic';
import { documentBlock, runMessage, runMessageRich, runMessagesRaw, tokensUsed } from './index';

const [SONNET, OPUS, HAIKU] = ['claude-sonnet-5-5', 'claude-opus-5-5', 'claude-haiku-4-5'];
const PING = { userText: 'ping', temperature: 0 };
const RAW_PING = { max_tokens: 8, messages: [{ role: 'user', content: 'ping' }] };

let core: TestCore;
const sent = (): number => core.sandbox.requests('POST /v1/messages').length;

beforeEach(async () => {
  core = await startCore();
  await core.bridge.claudeSetKey(`${core.sandbox.model.apiKey} `);
});

test('the person’s key is checked for its form, verified and cleared', async () => {
  const { bridge } = core;
  await expect(bridge.claudeSetKey(' sk-ant-blank')).rejects.toThrow('Invalid API key format');
  expect(await bridge.claudeVerifyKey()).toEqual({ ok: true });
  await bridge.claudeSetKey('sk-ant-wrong');
  expect(await bridge.claudeVerifyKey()).toEqual({ ok: false, error: 'Invalid authentication credentials' });
  await bridge.claudeClearKey();
  expect(await bridge.claudeStatus()).toEqual({ configured: false, setupByTolvik: false, federated: false });
  expect(await bridge.claudeVerifyKey()).toEqual({ ok: false, error: 'Claude API key not configured' });
});

test('a retired model falls back with one notice, and is skipped even after a restart', async () => {
  await runMessage(PING);
  await backgroundIdle();
  core.sandbox.model.retire(SONNET);
  expect((await runMessageRich(PING)).model).toBe(OPUS);
  await core.restart();
  await runMessage(PING);

  expect(sent()).toBe(4);
  expect(noticesFor(1).map((notice) => JSON.parse(notice.payload ?? ''))).toMatchObject([
    { task_words: 'Reading documents', to_words: 'Claude Opus 5.5', why: 'Claude Sonnet 5.5 is no longer available' },
  ]);
  expect(await core.bridge.aiStatus()).toMatchObject({ gone: [{ model: 'Claude Sonnet 5.5' }] });
  await core.clock.jump(DAY_MS);
  expect(modelsFor('reader')[0]).toBe(SONNET);
});

test('an iPhone’s photo is sent as a JPEG, and a damaged one is the file’s own fault', async () => {
  const photo = join(core.userData, 'IMG_0012.HEIC');
  writeFileSync(photo, HEIC_PHOTO);
  const jpeg = { media_type: 'image/jpeg', data: expect.stringMatching(/^\/9j\//) };
  expect(await documentBlock({ filePath: photo })).toMatchObject({ type: 'image', source: jpeg });
  expect(await previewFile(photo)).toMatchObject({ kind: 'image', mime: 'image/jpeg' });
  writeFileSync(photo, 'cut off');
  await expect(documentBlock({ filePath: photo })).rejects.toMatchObject({ status: 400 });
});

test('a file is sent as what it is, whatever its name says', async () => {
  const misnamed = join(core.userData, 'receipt.jpg');
  const png = createCanvas(40, 60).toBuffer('image/png');
  for (const bytes of [png, HEIC_PHOTO, Buffer.from('%PDF-1.4')]) {
    writeFileSync(misnamed, bytes);
    await runMessage({ ...PING, documents: [{ filePath: misnamed }] });
  }
});

/** What a camera writes that was held upright: the picture lies on its side, with a note to turn it. */
const TURN_IT = Buffer.from('ffe100224578696600004d4d002a00000008000101120003000000010006000000000000', 'hex');

function picture(name: string, width: number, height: number): string {
  const canvas = createCanvas(width, height);
  const pen = canvas.getContext('2d');
  const points = pen.createImageData(width, height);
  randomFillSync(points.data);
  pen.putImageData(points, 0, 0);
  const jpeg = canvas.toBuffer('image/jpeg', 100);
  const path = join(core.userData, name);
  writeFileSync(path, Buffer.concat([jpeg.subarray(0, 2), TURN_IT, jpeg.subarray(2)]));
  return path;
}

test('a photo that the vendor would refuse is sent smaller and upright, and any other as it is', async () => {
  const [heavy, long, usual] = [picture('1.jpg', 2500, 1000), picture('2.jpg', 8064, 12), picture('3.jpg', 800, 600)];
  await runMessage({ ...PING, documents: [heavy, long, usual].map((filePath) => ({ filePath })) });
  const files = core.sandbox.model.calls[0]?.prompt.files.map(({ bytes }) => bytes) ?? [];
  expect(files.map((bytes) => imageDimensionsFromData(bytes))).toMatchObject([
    { width: 960, height: 2400 },
    { width: 4, height: 2400 },
    {},
  ]);
  expect(files[2]).toEqual(readFileSync(usual));

  writeFileSync(heavy, Buffer.alloc(5e6));
  await expect(runMessage({ ...PING, documents: [{ filePath: heavy }] })).rejects.toMatchObject({ status: 400 });
});

test('a refused parameter is left out for that model for thirty days', async () => {
  core.sandbox.model.refuseParam(HAIKU, 'temperature');
  const ask = () => runMessage({ ...PING, task: 'quick' });
  await ask();
  await ask();
  expect(sent()).toBe(3);
  await core.clock.jump(30 * DAY_MS);
  await ask();
  expect(sent()).toBe(5);
});

test('dropping the effort leaves the rest of the settings, and the caller’s body, alone', async () => {
  core.sandbox.model.refuseParam(OPUS, 'effort');
  const body = { ...RAW_PING, output_config: { effort: 'high', format: 'text' } };
  await runMessagesRaw(body, { task: 'ask' });
  expect(core.sandbox.model.calls[0]?.prompt.body.output_config).toEqual({ format: 'text' });
  expect(body.output_config.effort).toBe('high');
});

test('a busy model gets one wait of at most twenty seconds, then the next one answers', async () => {
  core.sandbox.model.busy(SONNET, 2, '60');
  const start = now();
  expect((await core.clock.run(runMessageRich(PING))).model).toBe(OPUS);
  expect(now() - start).toBe(20 * SECOND_MS);
  expect(modelsFor('reader')[0]).toBe(SONNET);
});

test('a sticky call keeps to its model and records nothing', async () => {
  expect(await runMessagesRaw({ ...RAW_PING, model: HAIKU }, { task: 'ask', sticky: true })).toMatchObject({
    content: [{ type: 'text', text: 'ok' }],
    requestedModel: HAIKU,
  });
  expect(servedModel('ask')).toBeNull();
  core.sandbox.model.retire(HAIKU);
  await expect(runMessagesRaw({ ...RAW_PING, model: HAIKU }, { sticky: true })).rejects.toMatchObject({ status: 404 });
});

test('failures that another model would not mend end the call at once', async () => {
  const filePath = join(core.userData, 'letter.docx');
  writeFileSync(filePath, 'text');
  await expect(runMessage({ ...PING, documents: [{ filePath }] })).rejects.toThrow(
    'Unsupported file type for parsing: application/octet-stream',
  );
  core.sandbox.failNext('POST /v1/messages', { status: 400, body: { error: { message: 'prompt is too long' } } });
  await expect(runMessage(PING)).rejects.toMatchObject({ message: 'prompt is too long', status: 400 });
  core.sandbox.dropNext('POST /v1/messages');
  await expect(runMessage(PING)).rejects.toMatchObject({ message: /^Network error: /, status: 0 });
  expect(sent()).toBe(2);
});

test('what takes too long lies in the file, unless the vendor answers nothing else either', async () => {
  const askSlowly = (status: number) => {
    core.sandbox.delay('POST /v1/messages', DAY_MS);
    core.sandbox.failNext('GET /v1/models', { status });
    return core.clock.run(runMessage(PING).catch(isUnasked));
  };
  await runMessage(PING);
  await backgroundIdle();
  expect([await askSlowly(403), await askSlowly(529)]).toEqual([false, true]);
});

test('an answer gives its text, its sources once each, and its cost', async () => {
  const page = { url: 'https://marina.example', title: 'Marina' };
  const blocks = [
    { type: 'web_search_tool_result', content: [{ type: 'web_search_result', url: page.url }, { type: 'error' }] },
    { type: 'text', text: 'One', citations: [page, {}] },
    { type: 'text', text: 'Two', citations: [page] },
  ];
  core.sandbox.model.script('ping', () => new Blocks(blocks));
  expect(await runMessageRich(PING)).toEqual({
    text: 'One\nTwo',
    urls: [page],
    searched: [{ url: page.url, title: null }],
    model: SONNET,
    isCut: false,
  });
  const { input, output, usd } = tokensUsed();
  expect(output).toBeGreaterThan(0);
  expect(usd).toBeCloseTo((input * 2 + output * 10) / 1e6, 10);
});

test('the vendor’s list filters for a week, and outlives a failed check', async () => {
  core.sandbox.model.retire(SONNET);
  await core.bridge.aiCheck();
  core.sandbox.failNext('GET /v1/models', { status: 500 });
  expect((await core.bridge.aiCheck()).check).toMatchObject({ ok: true, error: 'HTTP 500', models: 3 });
  expect(modelsFor('reader')).toEqual([OPUS, HAIKU]);
  await core.clock.jump(7 * DAY_MS);
  expect(modelsFor('reader')).toEqual([SONNET, OPUS, HAIKU]);
});

test('the network’s lists are cleaned, and used whole when none of their models is offered', async () => {
  const reader = [
    ' Claude-aaa ',
    'claude-aaa',
    'other-model',
    7,
    'claude-bbb',
    'claude-ccc',
    'claude-ddd',
    'claude-eee',
  ];
  rememberNetworkModels({ tasks: { reader }, version: 3 });
  rememberNetworkModels({ tasks: [] });
  expect(await core.bridge.aiCheck()).toMatchObject({ source: 'tolvik', version: 3, check: { models: 4 } });
  expect(modelsFor('reader')).toEqual(['claude-aaa', 'claude-bbb', 'claude-ccc', 'claude-ddd']);
  rememberNetworkModels({ tasks: { reader: ['other-model'] } });
  expect(await core.bridge.aiStatus()).toMatchObject({ source: 'built-in' });
});
