/*
 * Checks the log by the text it scrubs and the files it leaves on disk. The tests that write call
 * `logInto` first, which points the module's one shared configuration at a temporary folder and
 * resets it when the test ends, so that no later test writes there.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startClock } from '#testing/clock';
import { temporaryFolder } from '#testing/folder';
import { configureLog, log, scrub } from './log';

function logInto(folder: string): void {
  configureLog({ userDataDir: () => folder, packaged: true });
  onTestFinished(() => configureLog({}));
}

// The first two rows mark an edge: eight characters after "Bearer" are masked, seven are left
// alone. An account number keeps its first four and last three characters.
test.each([
  ['Bearer abcd.efg sent', 'Bearer *** sent'],
  ['Bearer abcdefg', 'Bearer abcdefg'],
  ['paid to DE89370400440532013000 today', 'paid to DE89…000 today'],
  ['token: abc and API_KEY=xyz', 'token=*** and API_KEY=***'],
  [
    JSON.stringify({ accessToken: 'a"b', passphrase: 'two words', n: 1 }),
    '{"accessToken":"***","passphrase":"***","n":1}',
  ],
  [JSON.stringify({ body: '{"secret":"abc","n":1}' }), String.raw`{"body":"{\"secret\":\"***\",\"n\":1}"}`],
  ['cut short: {"token": "abc', 'cut short: {"token":"***"'],
])('scrubs %s', (text, expected) => {
  expect(scrub(text)).toBe(expected);
});

test('a line has the time, the padded level and its values, scrubbed', () => {
  startClock('2026-06-15T10:00:00.000Z');
  const folder = temporaryFolder();
  logInto(folder);
  // `JSON.stringify` throws on a bigint and gives no text for undefined, so both need to be
  // written in another way.
  log.info('[sync]', { token: 'abc' }, 5n, undefined);
  expect(readFileSync(join(folder, 'logs', 'main.log'), 'utf8')).toBe(
    '2026-06-15T10:00:00.000Z info  [sync] {"token":"***"} 5 undefined\n',
  );
});

test('rotates at 5 MiB into three files, counting what an earlier run wrote', () => {
  const folder = temporaryFolder();
  // Two lines of 3 MiB pass the limit of 5, so each line after the first starts a new file, and
  // with three files kept the "a" is gone. Configuring again in each round stands for a new run,
  // which has to learn the size from the file.
  for (const mark of 'abcd') {
    logInto(folder);
    log.info(mark.repeat(3 * 1024 * 1024));
  }
  const logs = join(folder, 'logs');
  // The last character is the line break, so the mark is the one before it.
  const marks = readdirSync(logs).map((name) => [name, readFileSync(join(logs, name), 'utf8').at(-2)]);
  expect(Object.fromEntries(marks)).toEqual({ 'main.log': 'd', 'main.log.1': 'c', 'main.log.2': 'b' });
});

test('a folder that cannot be made loses the line and nothing else', () => {
  const folder = temporaryFolder();
  // A file named "logs" stands where the folder should go, so making the folder fails.
  writeFileSync(join(folder, 'logs'), 'a file in the way');
  logInto(folder);
  expect(() => log.error(new Error('lost'))).not.toThrow();
});
