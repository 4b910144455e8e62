import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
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
