/** The card that says what an order is for, who delivers it where, and who pays. */
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { field, fieldGrid, markInvalid, select, textInput } from '#pages/kit/field';
import { DEPARTMENTS, type Department } from '#shared/budget/heads';
import { docLanguageChoice, docLanguagesOn, firstDocLang } from '#shared/provisioning/document-languages';
import { bareUid } from '#shared/provisioning/ids';
import { capitalize, joinPresent, plural } from '#shared/text';
import { parseComingDay } from '#shared/typed-day';
import { isKeyOf, oneOf } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import type { ProvContext } from '../frame/context';
import { DEPT_WORDS, LANGUAGE_WORDS } from '../words/tables';
import { localParts } from '../words/time';
import {
  advanceOption,
  type Choices,
  CREW_MESS,
  CREW_MESS_LABEL,
  JOB,
  savedPurpose,
  type Trip,
  tripOption,
  USUAL_WINDOW,
} from './draft';
import type { BuilderFacts } from './facts';
import type { OrderSeed } from './start';

/**
 * Stands for "no advance" in the select, where each choice needs a value; `read` turns it back
 * into null.
 */
const YACHT_PAYS = 'owner';

interface OrderFields {
  element: HTMLElement;
  /**
   * Reads the controls afresh at each call, so an answer kept from before a change is out of date.
   */
  read(): Choices;
  /** Shows what follows from the choices. */
  follow(): void;
  /** False with the field marked, so that no order goes out without the delivery that was typed. */
  isSound(): boolean;
}

/**
 * The saved department wins, then the person's own, then bridge for a captain or the department of
 * the context for others, and galley last. A value that is not in `DEPARTMENTS` is passed over.
 */
function startDepartment({ st, dept }: ProvContext, saved?: string): Department {
  const own = oneOf(st.dept, DEPARTMENTS) ?? (st.role === 'captain' ? 'bridge' : dept);
  return oneOf(saved, DEPARTMENTS) ?? own ?? 'galley';
}

/**
 * A saved order cannot be read by its period alone: a job or the crew mess paid from an advance
 * also carries the charter's period, and `savedPurpose` tells them apart.
 */
function startPurpose({ cur }: BuilderFacts, seed: OrderSeed): string {
  return cur ? savedPurpose(cur.answer.order) : (seed.period ?? '');
}

function dayField(value: string, today: string) {
  const reason = el('span');
  const input = textInput({ placeholder: 'Day and hours', value, label: 'Delivery day' });
  // Both checks and rewrites: a day that can be read is put back in the short form. A past day
  // gets a remark but passes, an empty field passes as no delivery, and text that cannot be read
  // fails.
  function isSound(): boolean {
    const day = parseComingDay(input.value, today);
    if (day) input.value = shortDayText(day);
    // An order may be written down after it has come.
    reason.textContent = day && day < today ? 'That day has passed' : '';
    if (day || !input.value.trim()) return true;
    reason.textContent = `Type the day like ${shortDayText(today)}`;
    markInvalid(input, () => fill(reason));
    return false;
  }
  input.addEventListener('change', isSound);
  return { input, reason, isSound };
}

/** The delivery window: a day as it is typed, and two times. */
function windowFields({ cur, zone }: BuilderFacts, today: string) {
  const deliver = cur?.answer.order.deliver;
  // Saved times are in UTC and shown in the zone on board: 10:00Z in a New York summer appears as
  // 06:00. `draftOf` goes the other way on saving, so both have to use the same zone.
  const [from, to] = [deliver?.from, deliver?.to].map((time) => (time ? localParts(time, zone) : null));
  const day = dayField(from ? shortDayText(from.day) : '', today);
  const start = textInput({ type: 'time', value: from?.time ?? USUAL_WINDOW.from, label: 'From' });
  const end = textInput({ type: 'time', value: to?.time ?? USUAL_WINDOW.to, label: 'To' });
  function isSound(): boolean {
    if (!day.isSound()) return false;
    // A cleared time counts as the usual one, just as it does when the draft is made. A start of
    // 11:00 with an empty end is therefore refused, since the end is taken as 10:00. Time inputs
    // give two-digit hours, so comparing them as text is correct.
    const [opens, closes] = [start.value || USUAL_WINDOW.from, end.value || USUAL_WINDOW.to];
    // Without a day no delivery is saved, so the hours may stand in any order. Equal hours pass.
    if (!day.input.value.trim() || opens <= closes) return true;
    day.reason.textContent = 'The delivery ends before it starts';
    markInvalid(end, () => fill(day.reason));
    return false;
  }
  return { day, start, end, isSound, element: el('div', { class: 'p6-window' }, day.input, start, '–', end) };
}

function contactSelect({ st }: ProvContext, { people, cur }: BuilderFacts): HTMLSelectElement {
  // Ids are compared in their bare form on both sides; otherwise the person could appear twice,
  // once as themselves and once among the others.
  const me = bareUid(st.me);
  const others = people.filter(({ uid }) => bareUid(uid) !== me);
  const own = people.find(({ uid }) => bareUid(uid) === me)?.name ?? st.me_name ?? 'You';
  const choices = [{ value: me, label: own }, ...others.map(({ uid, name }) => ({ value: bareUid(uid), label: name }))];
  return select(choices, { value: bareUid(cur?.answer.order.deliver?.contact) || me });
}

/** Empty for a supplier of whom neither is known. */
function supplierHint({ supplier }: Pick<Choices, 'supplier'>): string {
  const hasChoice = docLanguageChoice();
  const language = hasChoice && supplier?.language ? firstDocLang([supplier.language]) : null;
  const lead = supplier?.lead_days;
  // The test on the type keeps a lead time of 0 days, which a test for truth would drop.
  const known = joinPresent([
    language && `In ${LANGUAGE_WORDS[language]}`,
    typeof lead === 'number' && `lead ${plural(lead, 'day')}`,
  ]);
  if (supplier) return capitalize(known);
  return hasChoice ? 'Its language and lead time come with it' : 'Its lead time comes with it';
}

/**
 * Undefined for a new order, so the selects below fall back to their first choice.
 */
type Order = NonNullable<BuilderFacts['cur']>['answer']['order'] | undefined;

function purposeSelect(trips: readonly Trip[], today: string, value: string): HTMLSelectElement {
  const choices = trips.map((trip) => ({ value: trip.qzid, label: tripOption(trip, today) }));
  const others = [
    { value: CREW_MESS, label: CREW_MESS_LABEL },
    { value: JOB, label: 'A job…' },
  ];
  return select([{ value: '', label: 'Choose…' }, ...choices, ...others], { value });
}

/** The person's own comes first. */
function departmentSelect(own: Department, value: Department): HTMLSelectElement {
  const departments = [own, ...DEPARTMENTS.filter((each) => each !== own)];
  return select(
    departments.map((each) => ({ value: each, label: DEPT_WORDS[each] })),
    { value },
  );
}

function supplierSelect({ suppliers }: BuilderFacts, value: string): HTMLSelectElement {
  const choices = suppliers.map(({ supplier, name }) => ({ value: supplier, label: name }));
  return select([{ value: '', label: 'Choose a supplier' }, ...choices], { value });
}

function languageSelect(order: Order): HTMLSelectElement {
  const choices = docLanguagesOn().map((language) => ({ value: language, label: LANGUAGE_WORDS[language] }));
  // A saved language that has no words here shows as the empty choice, which `draftOf` replaces
  // with the supplier's language.
  const value = isKeyOf(order?.language, LANGUAGE_WORDS) ? order.language : '';
  return select([{ value: '', label: 'The supplier’s language' }, ...choices], { value });
}

/** The yacht, or a charterer's advance. */
function payerSelect(charters: readonly Trip[], order: Order): HTMLSelectElement {
  const advances = charters.map((trip) => ({ value: trip.qzid, label: advanceOption(trip) }));
  // An order on an advance is shown under the charter it names; if it names none, the yacht is
  // shown as paying.
  const value = order?.funding === 'apa' ? (order.for?.period ?? YACHT_PAYS) : YACHT_PAYS;
  return select([{ value: YACHT_PAYS, label: 'The yacht (owner)' }, ...advances], { value });
}

/** `onChange` runs after every choice that bears on the lines or on the check. */
export function orderFields(ctx: ProvContext, facts: BuilderFacts, seed: OrderSeed, onChange: () => void): OrderFields {
  const { cur, trips, suppliers } = facts;
  const order = cur?.answer.order;
  const charters = trips.filter(({ kind }) => kind === 'charter');
  // Worked out without the saved department, so that the person's own leads the list even when
  // they edit an order of another one.
  const own = startDepartment(ctx);

  const started = startPurpose(facts, seed);
  const purpose = purposeSelect(trips, ctx.st.today, started);
  const jobText = started === JOB ? (order?.for?.label ?? '') : '';
  const job = textInput({ placeholder: 'Gen 1 service due 14 Nov', value: jobText, label: 'The job' });
  const dept = departmentSelect(own, startDepartment(ctx, (order ?? seed).dept));
  const supplier = supplierSelect(facts, (order ? order.supplier : seed.supplier) ?? '');
  const language = languageSelect(order);
  const window = windowFields(facts, ctx.st.today);
  // A saved delivery without a berth stays without one. The yacht's present berth is offered where
  // no delivery was saved.
  const berth = textInput({ value: order?.deliver ? (order.deliver.berth ?? '') : (ctx.home?.berth ?? '') });
  const contact = contactSelect(ctx, facts);
  const paidFrom = payerSelect(charters, order);
  // Holds the purpose from before the latest change, which the listener on `purpose` needs in
  // order to see whether the old charter was paying.
  let purposeBefore = purpose.value;
  const hint = el('span');
  const withoutDay = el('span', {}, 'Give a day: without one, the hours, berth and contact are not saved');

  function read(): Choices {
    return {
      purpose: purpose.value,
      job: job.value,
      dept: oneOf(dept.value, DEPARTMENTS) ?? own,
      supplier: suppliers.find((row) => row.supplier === supplier.value) ?? null,
      language: language.value,
      day: parseComingDay(window.day.input.value, ctx.st.today),
      from: window.start.value,
      to: window.end.value,
      berth: berth.value.trim(),
      contact: contact.value || null,
      advance: paidFrom.value === YACHT_PAYS ? null : paidFrom.value,
    };
  }

  // Not called while the fields are built: until the caller runs it once, the job field and the
  // warning about the day are both visible and the hint is empty.
  function follow(): void {
    purposeBefore = purpose.value;
    job.hidden = purpose.value !== JOB;
    withoutDay.hidden = window.day.input.value.trim() !== '';
    fill(hint, suppliers.length > 0 ? supplierHint(read()) : 'None yet: add the first under Suppliers');
  }

  // Has to be registered before the loop below. Listeners run in the order they were added, and
  // `follow` overwrites `purposeBefore`. If a charter that paid for itself is changed to the crew
  // mess, the payer goes back to the yacht; an advance picked by hand for a job stays when the
  // purpose becomes the crew mess.
  purpose.addEventListener('change', () => {
    const isCharter = charters.some(({ qzid }) => qzid === purpose.value);
    // A charterer does not go on paying for what turns out to be for somebody else.
    if (paidFrom.value === purposeBefore) paidFrom.value = YACHT_PAYS;
    // A charter pays for its own order by default, except for engineering, where the payer has to
    // be chosen by hand.
    if (isCharter && dept.value !== 'engineering') paidFrom.value = purpose.value;
  });
  // Setting `paidFrom` from code fires no change event, so the listener on `purpose` reports both
  // changes at once, after the payer has been settled.
  for (const control of [purpose, dept, supplier, paidFrom]) {
    control.addEventListener('change', () => {
      follow();
      onChange();
    });
  }

  // On each keystroke, so that the warning about a missing day goes as soon as something is typed.
  window.day.input.addEventListener('input', follow);
  // Runs after the listener in `dayField`, which was added first, so the day is already in its
  // short form when the caller reads it.
  window.day.input.addEventListener('change', onChange);

  const labelled: Content = [
    field('For', el('div', { class: 'k-stack p6-purpose' }, purpose, job)),
    field('Department', dept),
    field('Supplier', supplier, { hint }),
    docLanguageChoice() && field('Language of the order', language),
    field('Delivery window', window.element, { hint: [window.day.reason, withoutDay] }),
    field('Berth', berth, { hint: 'Where the yacht lies' }),
    field('Contact on board', contact),
    field('Paid from', paidFrom),
  ];
  return { element: card({ title: 'Order' }, fieldGrid(2, labelled)), read, follow, isSound: window.isSound };
}
