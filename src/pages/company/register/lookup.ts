/** The billed look-up in two steps: a search of the register, then the fetch of the company chosen. */
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { onEnterKey, onEscapeKey, textInput } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { spinner } from '#pages/kit/progress';
import { errorLine } from '#pages/kit/sheets/card';
import { muted, strong } from '#pages/kit/text';
import type { RegisterCandidate, RegisterQuery, Verification } from '#shared/company/verification';
import { joinPresent, plural } from '#shared/text';
import { callChecks, confirmPaid } from '../checks/calls';
import { smallButton } from '../checks/parts';
import { WAITING_FOR_SET_UP } from '../checks/words';
import { itemRow, items, orDash } from '../parts';
import type { Holder, HolderState } from './holder';
import {
  type Flow,
  isRegisterCountry,
  isSettled,
  lookupOf,
  lookupQuestion,
  obviousCandidate,
  queryOf,
  soughtWords,
} from './model';

const CHECK = 'Check with the register';
const LOOKING =
  'The register is looking — this can take a minute or two. You can leave this page; the result waits here.';

/**
 * Hides the search that a new one is replacing. If search 7 is being replaced and the list still
 * names 7, the result is null; once the list names 8, search 8 is returned. With replacedSearch
 * undefined the list is taken at its word.
 */
function latestSearch({ list, replacedSearch }: HolderState): Verification | null {
  const search = list?.search ?? null;
  return replacedSearch !== undefined && search?.id === replacedSearch ? null : search;
}

/**
 * A search in the list decides over the flow, so a search that was already running when the page
 * opened shows as running although the flow is still 'idle'. The flow counts only while the list
 * has no search to go by.
 */
export function isSearching(state: HolderState): boolean {
  const search = latestSearch(state);
  return search ? search.state === 'started' : state.flow === 'searching';
}

function ask({ profile, list }: HolderState): Required<RegisterQuery> {
  return queryOf(profile, lookupOf(list));
}

/**
 * Moving to 'form' builds a new form, and any other flow drops the one that was open. The state is
 * set before the paint, which reads it, and the focus comes last because the input has to be on
 * the page to take it.
 */
function moveTo(holder: Holder, flow: Flow): void {
  const form = flow === 'form' ? lookupForm(holder) : null;
  Object.assign(holder.state, { flow, form });
  holder.paint();
  form?.querySelector('input')?.focus();
}

export function lookupActions(holder: Holder): Content {
  const { list, lines, flow } = holder.state;
  if (!list) return null;
  if (!list.configured?.registry) return muted(WAITING_FOR_SET_UP);
  // These buttons belong to the idle flow only. The paint calls lookupProgress first, which may
  // have just set the flow back to 'idle'.
  if (flow !== 'idle') return null;
  const isLookedUp = lookupOf(list) !== null;
  // Gaps are counted only once a look-up exists, since there is nothing to fill them from before
  // that.
  const gaps = isLookedUp ? lines.filter(({ state }) => state === 'gap').length : 0;
  const check = () => {
    const query = ask(holder.state);
    // When the facts on hand give nothing to search for, the form opens instead of a paid search.
    return soughtWords(query) ? startCheck(holder, query) : moveTo(holder, 'form');
  };
  return [
    isLookedUp ? linkButton('Check again', check) : smallButton(CHECK, check, 'primary'),
    linkButton('Other details…', () => moveTo(holder, 'form')),
    gaps > 0 && smallButton(`Fill ${plural(gaps, 'gap')} from the register`, () => fillGaps(holder)),
  ];
}

/**
 * Names no fields in the call, unlike takeFromRegister, which asks for one. An error in the answer
 * and a rejected call both end in the note, without a new read of the facts.
 */
async function fillGaps(holder: Holder): Promise<void> {
  try {
    const { changed, error } = await bridge.companyProfileFromRegistry(holder.companyId);
    if (error) return holder.say(error);
    holder.say(changed.length > 0 ? `${changed.length} filled from the register.` : 'Nothing new for the card.');
    await holder.changed();
  } catch (error) {
    holder.say(ipcErrorText(error, 'No answer'));
  }
}

async function startCheck(holder: Holder, query: RegisterQuery): Promise<void> {
  // Nothing has changed yet at this point, so declining the price leaves an open form as it was
  // typed.
  if (!(await confirmPaid(CHECK, lookupQuestion(query), CHECK))) return;
  const { state, companyId } = holder;
  state.polls = 0;
  // Has to be set before moveTo paints. Otherwise that paint would find the old, finished search
  // in the list and settle it as if it were the answer to the new one.
  state.replacedSearch = state.list?.search?.id;
  holder.say('');
  moveTo(holder, 'searching');
  const answer = await callChecks('registrySearch', companyId, query);
  // After a failure, or when the service answers with the same search, the old one is valid again.
  // Left hidden, it would keep latestSearch at null and the wait would not end.
  if (!answer.ok || answer.data?.id === state.replacedSearch) state.replacedSearch = undefined;
  if (answer.ok) return holder.reread();
  holder.say(answer.error);
  // The failed search gives way to whatever the list still holds, such as the earlier search's
  // candidates if that one is not settled.
  moveTo(holder, 'idle');
}

/**
 * Fetches the chosen company and, on success, fills the card's gaps straight away. The flow stays
 * 'fetching' through both steps and the reread, so the candidates are not on offer meanwhile. A
 * failure goes to the note, and the return to 'idle' shows the candidates again if the search is
 * still unsettled.
 */
async function choose(
  holder: Holder,
  search: Verification,
  candidate: RegisterCandidate,
  words: string,
): Promise<void> {
  const { state, companyId } = holder;
  state.fetching = words;
  holder.say('');
  moveTo(holder, 'fetching');
  const answer = await callChecks('registrySelect', companyId, { searchId: search.id, candidate: candidate.id });
  if (answer.ok) {
    // A null answer counts as nothing filled; the fetch itself has succeeded and is reported as
    // such.
    const filled = (await orNull(bridge.companyProfileFromRegistry(companyId)))?.changed.length ?? 0;
    holder.say(
      filled > 0
        ? `From the register: ${plural(filled, 'gap')} filled on the card.`
        : 'From the register — nothing new for the card’s gaps.',
    );
    await holder.changed();
  } else {
    holder.say(answer.error);
  }
  // Until the list names the new look-up, its search would offer the company, and its price, once more.
  await holder.reread();
  moveTo(holder, 'idle');
}

function working(words: string): HTMLElement {
  return el('div', { class: 'k-row', role: 'status' }, spinner(), muted(words));
}

/** The form, the wait or the choice, whichever the look-up has come to. */
export function lookupProgress(holder: Holder): Content {
  const { state } = holder;
  // The form can be open while the list reports a running search, so it is kept above the wait and
  // nothing typed is lost.
  if (isSearching(state)) return [state.form, working(LOOKING)];
  if (state.flow === 'fetching') return working(state.fetching);
  // An open form takes precedence over the candidates of an earlier search.
  return state.form ?? settleSearch(holder);
}

/**
 * Decides what a search that is no longer running leads to, and changes the flow in the middle of
 * a paint. That is why the card calls this before it draws the actions.
 */
function settleSearch(holder: Holder): HTMLElement | null {
  const { state } = holder;
  const search = latestSearch(state);
  if (!search || isSettled(search, lookupOf(state.list))) {
    state.flow = 'idle';
    return null;
  }
  // Only a search that this card was waiting for may lead to a fetch by itself. One that was
  // already finished when the page opened shows its candidates and waits for a choice.
  if (state.flow !== 'searching') return candidatesBox(holder, search);
  const candidate = obviousCandidate(search);
  state.flow = candidate ? 'fetching' : 'choosing';
  if (!candidate) return candidatesBox(holder, search);
  const found = `Found ${candidate.name || 'the company'} — fetching it from the register…`;
  // choose() paints, and this code runs inside a paint, so the call is put off until the current
  // one is done. The flow is already 'fetching' by then, so a further paint does not start a
  // second fetch.
  queueMicrotask(() => choose(holder, search, candidate, found));
  return working(found);
}

function candidatesBox(holder: Holder, search: Verification): HTMLElement {
  // A search without a summary is treated like one that found nothing, and leads to the offer of
  // other details.
  const { query = {}, candidates = [] } = search.summary ?? {};
  const register = joinPresent([query.country, 'register'], ' ');
  const openForm = () => moveTo(holder, 'form');
  const box = (...content: Content[]) => el('div', { class: 'cc-lookup' }, ...content);
  if (candidates.length === 0) {
    const words = `The ${register} found nothing for “${soughtWords(query)}”. Check the name or the number and look again.`;
    return box(el('div', {}, words), row({}, smallButton('Look up with other details', openForm)));
  }
  const rows = candidates.map((candidate) =>
    itemRow(
      orDash(candidate.name),
      joinPresent([candidate.registration_number, candidate.type, candidate.status]),
      smallButton('This one', () => choose(holder, search, candidate, 'Fetching the company from the register…')),
    ),
  );
  return box(
    strong(`${plural(candidates.length, 'company', 'companies')} in the ${register} — which one is it?`),
    items(rows),
    row({}, linkButton('None of these — look up with other details', openForm)),
  );
}

/**
 * Starts from the same details that "Check again" would search for. It is built once for each
 * opening and kept in the state, so repaints reuse the element with what has been typed.
 */
function lookupForm(holder: Holder): HTMLElement {
  const query = ask(holder.state);
  const country = textInput({
    label: 'Country of the register (two letters)',
    placeholder: 'MT',
    maxLength: 6,
    value: query.country,
  });
  const name = textInput({ label: 'Company name', placeholder: 'Company name', value: query.name });
  const number = textInput({
    label: 'Registration number',
    placeholder: 'Registration no.',
    value: query.registration_number,
  });
  const error = errorLine();

  async function submit(): Promise<void> {
    // Small letters and surrounding spaces are accepted: " mt " becomes "MT". The country is
    // checked before startCheck, so a wrong one is reported in the form before any price is asked
    // about.
    const code = country.value.trim().toUpperCase();
    if (!isRegisterCountry(code)) return error.show('The register’s country: two letters, e.g. MT.');
    error.show(null);
    await startCheck(holder, { country: code, name: name.value.trim(), registration_number: number.value.trim() });
  }

  const confirm = smallButton(CHECK, submit, 'primary');
  const close = () => moveTo(holder, 'idle');
  for (const input of [country, name, number]) onEnterKey(input, () => confirm.click());
  const fields = el('div', { class: 'cc-lookup-fields' }, country, name, number);
  // Escape does the same as Cancel: back to 'idle', which drops the form.
  onEscapeKey(fields, close);
  return el('div', { class: 'cc-lookup' }, fields, error, row({ gap: 3 }, confirm, linkButton('Cancel', close)));
}
