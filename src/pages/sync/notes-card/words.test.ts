import { expect, test } from 'vitest';
import { now } from '#shared/clock';
import { startSignedIn } from '#testing/sign-in';
import { initials, noteWords, syncLine } from './words';

test('a note written offline is pending, then synced', async () => {
  const { bridge, host, clock, mcId } = await startSignedIn();
  const shown = async () => (await bridge.notesList(mcId, 'T1')).map((note) => noteWords(note, now()));
  const line = async () => syncLine(await bridge.networkStatus(mcId), await bridge.notesList(mcId, 'T1'), now()).text;
  host.machine.online = false;
  await bridge.notesAdd(mcId, 'T1', 'Fuel for the crossing');
  expect(await shown()).toMatchObject([{ own: true, edited: null, state: { text: 'written offline · pending' } }]);
  expect(await line()).toBe('Offline · 1 pending');

  host.machine.online = true;
  await clock.run(bridge.syncLogNow(null));
  expect(await shown()).toMatchObject([{ state: { text: 'written offline · synced' } }]);
  expect(await line()).toMatch(/^Saved to Tolvik Online/);
});

test('initials come from the name, else from where the note was written', () => {
  expect([initials('ada.byron', null), initials('ada', null), initials(null, 'network')]).toEqual(['AB', 'AD', 'TN']);
});
