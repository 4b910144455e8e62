/** The account holder card: a company's identifying facts beside what its official register says. */
import type { CompanyProfile } from '#core/company/profile/facts';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { coalesced, until } from '#pages/kit/lifetime';
import { muted } from '#pages/kit/text';
import { uiLog } from '#pages/kit/ui-log';
import type { ProfileColumn } from '#shared/company/card/paths';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { announce, onCompanyChanged } from '../changed';
import { checksOf, ROLE_REFUSED } from '../checks/calls';
import { smallButton } from '../checks/parts';
import { shortDate } from '../checks/words';
import { kindRow } from '../kind/row';
import { fillKeepingFocus, labelled, statusNote, subheading } from '../parts';
import { holderFacts, registerFacts } from './facts';
import type { Holder, HolderState } from './holder';
import { isSearching, lookupActions, lookupProgress } from './lookup';
import { lookupOf, pollWait, unreadWords } from './model';
import { officers } from './officers';

interface HolderOptions {
  /** Ends its listening and its polls. */
  signal: AbortSignal;
  /** Shows only what comes from the register, for a screen that has the company's own facts already. */
  registerOnly?: boolean;
  /**
   * Left out, no field counts as locked, and each differing line offers the register's value.
   */
  lockedField?: (field: ProfileColumn) => boolean;
}

/**
 * Returns the block at once with a placeholder and fills the same element on every later paint.
 * The state object lives as long as the card, and the parts change it through the holder before
 * they ask for a paint.
 */
export function accountHolderCard(companyId: number, options: HolderOptions): HTMLElement {
  const { signal, registerOnly, lockedField = () => false } = options;
  const title = registerOnly ? 'The company register' : 'The account holder';
  const root = el('div', { class: 'cc-block' }, subheading(title), muted('Reading the card…'));
  const note = statusNote();
  const kind = registerOnly ? null : kindRow(companyId, { onChanged: () => announce(companyId, root) });
  const state: HolderState = {
    profile: null,
    lines: [],
    list: null,
    listError: null,
    isReading: false,
    isScreening: false,
    flow: 'idle',
    polls: 0,
    replacedSearch: undefined,
    fetching: '',
    form: null,
  };
  let pollTimer: ReturnType<typeof setTimeout> | undefined;

  // A null answer keeps the lines already held, so a failed comparison does not empty the card.
  async function readLines(): Promise<void> {
    state.lines = (await orNull(bridge.companyRegisterDiff(companyId, { local: true })))?.lines ?? state.lines;
  }

  // A profile that is handed in replaces the call for it. When the call fails, the earlier profile
  // stays, the failure goes to the log, and the lines are read all the same.
  async function readLocal(given?: CompanyProfile): Promise<void> {
    try {
      state.profile = given ?? (await bridge.companyProfileGet(companyId)).profile;
    } catch (error) {
      uiLog('company-card', `the card was not read — ${ipcErrorText(error, 'no answer')}`, companyId);
    }
    await readLines();
  }

  const readRegister = coalesced(async () => {
    state.isReading = true;
    // An early paint is needed only to turn "Try again" into "Asking…". Without an error the card
    // stays as it is until the answer has come.
    if (state.listError) paint();
    const answer = await checksOf(companyId);
    // The lines follow from the list, so the two are shown together.
    await readLines();
    // Null and an empty list mean different things. An empty answer becomes {}, which stateLine
    // shows as "Register not read yet"; null stands for a list not held, and lookupActions then
    // offers nothing.
    state.list = answer.ok ? (answer.data ?? {}) : null;
    state.listError = answer.ok ? null : answer;
    state.isReading = false;
    paint();
  });

  const holder: Holder = {
    companyId,
    state,
    lockedField,
    paint,
    readRegister,
    // Fills the note directly, without a paint. Each paint puts the same note element back, so a
    // sentence outlasts the repaints until another replaces it; '' clears it.
    say: (sentence) => fill(note, sentence || null),
    reread: () => readLocal().then(readRegister),
    changed(profile) {
      announce(companyId, root);
      return readLocal(profile).then(paint);
    },
  };

  // Clearing the timer first keeps at most one poll waiting, however many paints come in between.
  // It also comes before the check of the signal, so a card that has ended leaves no poll behind.
  function paint(): void {
    clearTimeout(pollTimer);
    if (signal.aborted) return;
    fillKeepingFocus(root, () => {
      // A search that has ended moves the flow on, and the actions depend on the flow.
      const progress = lookupProgress(holder);
      const standing = row({ wrap: true }, stateLine(holder));
      return [
        subheading(title),
        kind && holderName(state),
        row({ wrap: true, justify: 'space-between' }, standing, row({ wrap: true, gap: 3 }, lookupActions(holder))),
        progress,
        kind ? [labelled('Kind', kind.value), ...holderFacts(holder), kind.why] : registerFacts(holder),
        officers(holder),
        note,
      ].flat();
    });
    // This closes the polling loop: the timer calls reread, whose register read ends in another
    // paint, and that paint sets the next timer while the search still runs. The loop stops when
    // the search ends or pollWait gives null. startCheck sets the count back to 0.
    if (isSearching(state)) pollLater();
  }

  function pollLater(): void {
    state.polls += 1;
    const wait = pollWait(state.polls);
    if (wait !== null) pollTimer = setTimeout(holder.reread, wait);
  }

  // A change heard from another view concerns the company's own facts, so the register's list is
  // not asked for again.
  const hear = (mcId: number) => mcId === companyId && readLocal().then(paint);
  until(signal, onCompanyChanged(root, hear), () => clearTimeout(pollTimer));
  // The local facts are painted before the register is asked, so a slow answer does not hold up
  // the card.
  void readLocal().then(paint).then(readRegister);
  return root;
}

function holderName({ profile, list }: HolderState): HTMLElement {
  const name = profile?.legalName || lookupOf(list)?.summary?.company?.name;
  return name ? el('h3', {}, name) : muted('Legal name not on file');
}

/**
 * The order of the cases matters. A refusal by role comes before the general error because it gets
 * no retry. After that, a missing look-up means "not read yet" if a list is held, and "reading" if
 * none is.
 */
function stateLine({ state, readRegister }: Holder): Content {
  const { list, listError, lines, isReading } = state;
  if (listError?.code === ROLE_REFUSED) return muted('Only the company’s Owners and Managers check its register.');
  if (listError) {
    const retry = isReading
      ? linkButton('Asking…', readRegister, { disabled: true })
      : smallButton('Try again', readRegister);
    return [muted(unreadWords(listError.error)), retry];
  }
  const lookup = lookupOf(list);
  if (!lookup) return list ? chip('Register not read yet') : muted('Reading the register…');
  // The chip falls back to the day of the request when there is no day of decision, while its
  // title gives only the day of decision.
  const { decided_at: decidedAt, requested_at: requestedAt, requested_by: by } = lookup;
  const title = joinPresent(['Fetched', shortDate(decidedAt), by && `by ${by}`], ' ');
  const differing = lines.filter((line) => line.state === 'differs').length;
  return [
    chip(joinPresent(['From the register', shortDate(decidedAt ?? requestedAt)]), 'ok', { title }),
    differing > 0 &&
      chip(`${plural(differing, 'line')} ${pluralWord(differing, 'differs', 'differ')} from the register`, 'warn'),
  ];
}
