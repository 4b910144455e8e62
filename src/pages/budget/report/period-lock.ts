/** The lock of a company's books through a day: what it says, and the sheet that asks before it changes. */

import type { ActDecl, ChipDecl, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import type { LockView } from '#shared/budget/service-reports/period-lock';
import { say0250, word0250 } from '#shared/budget/words/screen-formats';
import { joinPresent } from '#shared/text';
import { dateLong, dayAndMonth, dayLong, shortDayText } from '#shared/written-days';
import type { Viewer } from './frame';
import { momentWords, note } from './words';

/**
 * The chip refusedBanner puts on its banners. The notes in lockedCard and afterLock spell out 2885
 * in their own sentences, so a changed code has to be changed there too.
 */
const REFUSED: ChipDecl = { text: 'Refused · 2885', tone: 'bad' };

/**
 * Narrows `through` to a string, so lockedCard can hand it to the day formatters without a null
 * check.
 */
export type PeriodLocked = LockView & { through: string };

/**
 * A lock counts only when the flag is set and a day is known. A null lock, or a set flag with a
 * null or empty `through`, reads as not locked, because lockedCard has nothing to word without a
 * day.
 */
export function isLocked(lock: LockView | null): lock is PeriodLocked {
  return Boolean(lock?.locked && lock.through);
}

/**
 * `text` is optional because afterLock and lockSheet pass the whole lock sentence as the title,
 * while lockedCard puts its own title above that sentence.
 */
function refusedBanner(title: string, text?: string): ScreenBlock {
  return { k: 'banner', tone: 'bad', title, text, chip: REFUSED };
}

/**
 * Gets the raw day, not a worded one, since the shared format fills it in. lockedCard falls back
 * on this only when the service sent no sentence of its own.
 */
function lockWords(through: string): string {
  return say0250('phase3.locked', { through });
}

function lockBills(): string {
  return word0250('phase3.lock_bills');
}

/** ", manager" after the person's name. */
export function personWords({ name, role }: Viewer): string {
  return joinPresent([name, role], ', ');
}

/**
 * Needs a lock that has passed isLocked. The sentences sent with the lock win over the ones worded
 * here, and the Unlock button shows to each reader but is disabled without `admin`, with the hint
 * giving the reason.
 */
export function lockedCard(lock: PeriodLocked, { name, admin }: Viewer): ScreenBlock {
  const { through, through_words, by_name, at, words } = lock;
  // The first line of `words` is the refusal, the second is about bills. Null words split into a
  // single empty string, so `locked` is '' and `bills` is undefined. Both are falsy, and the `||`
  // fallbacks below then apply, which `??` would not do for ''.
  const [locked, bills] = (words ?? '').split('\n');
  // Testing `by_name` first keeps a lock without a name from matching a reader who has none
  // either.
  const you = by_name && by_name === name ? ' (you)' : '';
  // The parts are joined in the property order of what momentWords returns, so reordering that
  // object reorders the words on the card.
  const when = at && Object.values(momentWords(at)).join(' ');
  const facts = [
    { k: 'locked through', v: through_words ?? dateLong(through), strong: true },
    { k: 'Locked by', v: joinPresent([`${by_name ?? '—'}${you}`, when]) },
    { k: 'Who can unlock', v: 'the owner or the manager (people.admin)' },
    { k: 'Logged', v: 'in the approvals log' },
  ];
  const hint = 'The owner or the manager unlocks (people.admin)';
  const late = `A late receipt or a re-allocation dated ${dayAndMonth(through)} or earlier is refused with 2885 and the app says why.`;
  return {
    k: 'card',
    title: 'Period lock · locked',
    tone: 'wine',
    body: [
      { k: 'kv', rows: facts },
      note('An unlock would be a new, logged row.'),
      refusedBanner(`Anything dated on or before ${dayLong(through)} is refused`, locked || lockWords(through)),
      note(late),
      note(bills || lockBills()),
      { k: 'acts', acts: [{ id: 'unlock', label: 'Unlock…', disabled: !admin, hint }] },
    ],
  };
}

/**
 * The button needs both a reader with `admin` and a chosen day. An admin with an empty `through`
 * sees a disabled "Lock the period" and the hint to pick a day; once a day is set, the label names
 * it and the button opens up.
 */
function lockAct(through: string, { admin }: Viewer): ActDecl {
  const hint = admin ? 'Pick the last day to lock' : 'The owner or the manager locks (people.admin)';
  const label = through ? `Lock the period through ${dayAndMonth(through)}` : 'Lock the period';
  return { id: 'lock', label, primary: true, disabled: !admin || !through, hint };
}

/** What the lock will refuse, shown before it is set. */
function afterLock(through: string): ScreenBlock[] {
  const earlier = `An entry or allocation dated ${dayAndMonth(through)} or earlier — a late receipt, a re-allocation —`;
  return [
    { k: 'sub', text: 'Later · after the lock' },
    refusedBanner(lockWords(through)),
    note(`${earlier} is refused with 2885 and the app says why.`),
  ];
}

/** `through` is empty until a day is chosen. */
export function unlockedCard(through: string, viewer: Viewer): ScreenBlock {
  // The guard keeps an empty `through` away from the day formatter; the same test decides below
  // whether afterLock is shown.
  const sub = through ? shortDayText(through) : undefined;
  const rule =
    'Owner or manager (people.admin). Once locked, an entry or an allocation dated in the period is refused; an unlock is a new row in the log, with who and when.';
  return {
    k: 'card',
    title: 'Period lock',
    chip: { text: 'Not locked', tone: 'mute' },
    body: [
      {
        k: 'fields',
        fields: [{ id: 'through', label: 'the period to lock, through', kind: 'date', value: through, sub }],
      },
      note(rule),
      note(lockBills()),
      { k: 'acts', acts: [lockAct(through, viewer)] },
      ...(through ? afterLock(through) : []),
    ],
  };
}

/**
 * Words both questions: `isUnlock` picks the unlock sheet, otherwise the lock sheet is built.
 * `through` must be a real day here, since it is formatted at once, unlike in unlockedCard, which
 * accepts an empty one.
 */
export function lockSheet(yacht: string, through: string, viewer: Viewer, isUnlock = false): ScreenRecord {
  const day = dateLong(through);
  const { admin } = viewer;
  const label = 'Export · period lock';
  const cancel = { id: 'cancel', label: 'Cancel' };
  if (isUnlock) {
    // `admin` is tested again here, apart from the button on the card. The reason typed below is
    // optional as far as this act goes: an empty note does not disable it.
    const go = { id: 'unlock-go', label: 'Unlock', primary: true, disabled: !admin };
    return {
      label,
      title: 'Unlock the period',
      blocks: [
        note(
          `Unlock ${yacht}’s books locked through ${day}? The unlock is a new row in the approvals log, with who and when; the period can be locked again later.`,
        ),
        note(lockBills()),
        { k: 'fields', fields: [{ id: 'note', label: 'Why (in the log)', kind: 'text', value: '' }] },
        note(`Only people who manage people (people.admin) unlock. ${personWords(viewer)}.`),
      ],
      acts: [cancel, { ...go, hint: 'The owner or the manager unlocks' }],
    };
  }
  // The id differs from `unlock-go`, so whoever handles the sheet can tell the two answers apart.
  const go = { id: 'lock-go', label: 'Lock', primary: true, disabled: !admin };
  return {
    label,
    title: `Lock ${yacht}’s books through ${day}?`,
    blocks: [
      note(`Movements dated on or before ${day} can no longer be changed. A later change is refused:`),
      refusedBanner(lockWords(through)),
      note(lockBills()),
      note(`Only people who manage people (people.admin) lock. ${personWords(viewer)}.`),
    ],
    acts: [cancel, { ...go, hint: 'The owner or the manager locks' }],
  };
}
