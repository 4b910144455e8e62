/*
 * Pins the prices that model names lead to, the cost of cached tokens, and the order in which a
 * refusal is classified.
 */
import { expect, test } from 'vitest';
import { priceOf, usdOf } from './catalogue';
import { classify } from './fit';

test.each([
  ['claude-opus-5-5-20270101', 4],
  ['claude-opus-5-9', 5],
  ['claude-opus-55', 10],
  ['CLAUDE-HAIKU-4-5', 1],
])('a million input tokens of %s cost %d dollars', (model, dollars) => {
  expect(priceOf(model).in).toBe(dollars);
});

test('cached tokens have their own prices', () => {
  const usage = { output_tokens: 1e6, cache_creation_input_tokens: 2e6, cache_read_input_tokens: 10e6 };
  expect(usdOf('claude-sonnet-5-5', usage)).toBe(17);
});

// The status outranks the words: 404 is gone even where temperature is named. A parameter counts
// only if the request held it, so top_k ends as content. A wait of "abc" falls back to 2000 ms,
// while "0" is kept.
test.each([
  [404, 'temperature is not supported', null, { kind: 'gone' }],
  [400, 'Temperature is not supported by this model', null, { kind: 'param', param: 'temperature' }],
  [400, 'top_k is out of range', null, { kind: 'content' }],
  [400, 'budget_tokens is too small', null, { kind: 'param', param: 'thinking' }],
  [410, 'This model has been retired', null, { kind: 'gone' }],
  [403, 'model not available', null, { kind: 'auth' }],
  [529, '', 'abc', { kind: 'busy', waitMs: 2000 }],
  [429, '', '0', { kind: 'busy', waitMs: 0 }],
])('%d "%s" is classified', (status, message, retryAfter, failure) => {
  expect(classify(status, message, { temperature: 0, thinking: {} }, retryAfter)).toEqual(failure);
});
