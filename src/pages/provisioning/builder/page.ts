/** Where an order to one supplier is put together, before anybody approves it. */
import './builder.css';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, withAside } from '#pages/kit/layout';
import { confirmLeaving } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { pw } from '#shared/provisioning/words/fill';
import { joinPresent, plural } from '#shared/text';
import { dateLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { zoneCity } from '#shared/zones';
import type { ProvContext } from '../frame/context';
import { deptWord } from '../words/tables';
import { localParts, roleWords } from '../words/time';
import { checkCard } from './check-card';
import { type Choices, currencyOfOrder, draftOf, feesOf, isPaidByAnother, type Trip } from './draft';
import { type BuilderFacts, draftFacts, readFacts } from './facts';
import { orderFields } from './fields';
import { lineTable } from './line-table';
import { type BuilderLine, estimateOf, priceIn, savedLines } from './lines';
import { orderSaver } from './saving';
import { addPanel } from './sources';
import { forgetEntered, hasEntered, keepEntered, startOfOrder, takeUp } from './start';

/**
 * Builds the page for one order, new or reopened, from the facts that `readFacts` brings. The
 * choices live in `fields` and the lines in `table`; changes in either lead to `show`, which reads
 * both afresh, derives the total and what is lacking through `standingOf`, and writes the result
 * into the page. The saver reads the same two sources when a button is pressed. The parts refer to
 * each other through callbacks, so all of them have to exist before the first lines are added.
 */
const NO_LINES =
  'Add lines from the catalogue, a list, the stock suggestions (items below par, in whole packs), the guests’ preference sheets or free text.';

/** A button with the reason why it cannot be pressed yet. */
function reasoned(control: HTMLButtonElement) {
  const words = muted();
  return {
    element: el('span', { class: 'k-off' }, words, control),
    setReason(reason: string | null): void {
      control.disabled = reason !== null;
      words.textContent = reason;
    },
  };
}

/** Some guests may not have sent theirs. */
function originWords({ cur }: BuilderFacts): string {
  if (!cur) return 'a new order of your own';
  return cur.answer.order.made?.from === 'prefs' ? 'built from the guests’ preference sheets' : 'your draft';
}

/** The charter that the order is for, else the next one. */
function charterOf({ trips }: BuilderFacts, purpose: string): Trip | null {
  const charters = trips.filter(({ kind }) => kind === 'charter');
  return charters.find(({ qzid }) => qzid === purpose) ?? charters[0] ?? null;
}

/** "Mon 19 Oct 2026, 14:05 Monaco · Ann Lee, chef · a new order of your own" */
function leadLine(ctx: ProvContext, facts: BuilderFacts): string {
  const { me_name, role, dept, lead } = ctx.st;
  const at = ctx.home?.as_of_at ?? nowIso();
  const zone = ctx.tz();
  return joinPresent([
    `${dateLong(at, zone)}, ${localParts(at, zone).time} ${zoneCity(zone)}`,
    `${me_name ?? 'you'}, ${roleWords(role, dept, lead)}`,
    originWords(facts),
  ]);
}

/** Why the order cannot be saved or submitted yet. */
function lackOf(choices: Choices, lines: readonly unknown[], trips: readonly Trip[]): string[] {
  // The order of the entries counts, because `standingOf` shows the first beside "Save draft" and
  // the last beside "Submit". With neither supplier nor lines, the one says "Choose a supplier
  // first" and the other "Add a line first". With a single lack, both show it.
  return [
    ...(choices.supplier ? [] : ['Choose a supplier first']),
    ...(isPaidByAnother(choices, trips) ? ['The APA of another trip cannot pay for this one'] : []),
    ...(lines.length > 0 ? [] : ['Add a line first']),
  ];
}

function toConfirmWords(count: number, supplier: string, currency: string): string {
  if (count === 0) return '';
  const [lines, them] =
    count === 1
      ? ['line has its price to confirm; it counts', 'it']
      : ['lines have their price to confirm; they count', 'them'];
  return `${count} ${lines} at ${money2(0, currency)} until ${supplier} confirms ${them}.`;
}

/** What follows from the choices and the lines, but for the lines themselves. */
function standingOf({ st }: ProvContext, { cur, trips }: BuilderFacts, choices: Choices, lines: BuilderLine[]) {
  const code = currencyOfOrder(choices, cur);
  const fees = feesOf(choices, lines, cur);
  // A price in another currency counts as none: a line priced in USD is unpriced once the order is
  // in EUR, and priced again when the order returns to USD, since the line keeps its price.
  const unpriced = lines.filter((line) => priceIn(line, code) === null).length;
  const isForCaptain = unpriced > 0 && fees === 0 && st.lead && st.role === 'crew';
  const toConfirm = toConfirmWords(unpriced, choices.supplier?.name ?? 'the supplier', code);
  const lacks = lackOf(choices, lines, trips);
  // A quantity of 0 is no entry in `lacks`, so it holds back submitting but not saving. It is
  // named when nothing else is lacking.
  const isUncounted = lines.some((line) => line.qty_milli === 0);
  return {
    code,
    estimate: sumBy(lines, (line) => estimateOf(line, code)) + fees,
    total: joinPresent(['Total', plural(lines.length, 'line'), fees > 0 && `with ${money2(fees, code)} of fees`]),
    toConfirm: joinPresent([toConfirm, isForCaptain && `${pw('rules.order_unpriced')}.`], ' '),
    whyNotSaved: lacks[0] ?? null,
    whyNotSubmitted: lacks.at(-1) ?? (isUncounted ? 'Give every line a quantity' : null),
  };
}

function setHead(ctx: ProvContext, { cur }: BuilderFacts, chips: HTMLElement[]): void {
  const number = cur && (cur.answer.order.number || 'Draft');
  const isSentBack = cur?.answer.order.state === 'submitted';
  ctx.head({
    title: number ? `Edit ${number}` : 'New order',
    crumbs: ['Provisioning', number ?? 'New order'],
    chips: [
      chip(cur ? joinPresent([cur.answer.order.number, isSentBack ? 'Sent back' : 'Draft']) : 'New · not saved'),
      ...chips,
    ],
  });
}

export async function builderView(ctx: ProvContext): Promise<Content> {
  const opened = startOfOrder();
  const { cur, seed } = opened;
  const facts = await readFacts(ctx, cur);
  const { items, budget } = facts;
  // The callback names `fields` before it is declared. That works because `lineTable` calls
  // neither callback while it builds the table, but later, once lines are added, changed or
  // redrawn.
  const table = lineTable(() => currencyOfOrder(fields.read(), cur), show);
  // The currency may have changed with the choices, so the rows are redrawn first. `table.refresh`
  // does not report a change, which is why `show` is called as well.
  const fields = orderFields(ctx, facts, seed, () => {
    table.refresh();
    show();
  });
  const check = checkCard(ctx, facts);
  const saver = orderSaver(ctx, cur, () => {
    const choices = fields.read();
    const draft = draftOf(choices, table.lines(), draftFacts(facts, choices.dept));
    return { ...draft, send_on_approve: check.sendsWhenApproved() };
  });
  // The fields are asked first, and the table only if they are sound, so a refusal by the table
  // does not come on top of one by the fields.
  const isSound = () => fields.isSound() && table.isSound();
  const saveNow = async () => isSound() && (await saver.save());
  const submitNow = async () => isSound() && (await saver.submit(check.sendsWhenApproved()));
  const save = reasoned(button('Save draft', { busyLabel: 'Saving…', onClick: saveNow }));
  const submit = reasoned(button('Submit', { kind: 'primary', busyLabel: 'Submitting…', onClick: submitNow }));
  const title = el('span');
  const toConfirm = muted();
  const deptChip = chip('');
  const apaChip = chip('Paid from the APA');
  const noLines = emptyState({ compact: true, title: 'No lines yet', text: NO_LINES });

  // It is hoisted and so can be handed to `lineTable` above, but it uses `check`, `save`, `submit`
  // and the chips, and would throw if it ran before these are set.
  function show(): void {
    const choices = fields.read();
    const lines = table.lines();
    const { code, estimate, ...words } = standingOf(ctx, facts, choices, lines);
    title.textContent = `Lines · ${lines.length}`;
    table.element.hidden = lines.length === 0;
    noLines.hidden = lines.length > 0;
    table.setTotal(words.total, money2(estimate, code));
    toConfirm.textContent = words.toConfirm;
    save.setReason(words.whyNotSaved);
    submit.setReason(words.whyNotSubmitted);
    deptChip.textContent = deptWord(choices.dept);
    apaChip.hidden = choices.advance === null;
    check.show(choices, lines, estimate, code);
    keepEntered();
  }

  fields.element.dataset.unsaved = '';
  setHead(ctx, facts, [deptChip, apaChip]);
  const headOf = (id: string) => budget.find((line) => line.id === id)?.head ?? null;
  const controls = [fields.element, check.element].flatMap((part) => [
    ...part.querySelectorAll<HTMLInputElement>('input, select'),
  ]);
  // Lines in the seed win, even an empty list; then come those of the saved order, and otherwise
  // the order starts with none.
  const ownLines = seed.lines ?? (cur ? savedLines(cur, items, headOf) : []);
  // `table.lines` goes in as a function, not as its result: the table holds no lines yet, and an
  // array taken here would stay empty.
  const lines = takeUp(opened, controls, table.lines, ownLines);
  fields.follow();
  // `add` reports a change even for an empty list, so `show` also runs for a new order without
  // lines.
  table.add(lines);
  const sources = addPanel(ctx, {
    items,
    lines: table.lines,
    dept: () => fields.read().dept,
    charter: () => charterOf(facts, fields.read().purpose),
    add(lines) {
      table.add(lines);
      // The new line stands above, and has pushed the panel down.
      sources.scrollIntoView({ block: 'nearest' });
    },
  });
  // It is kept until it is saved.
  for (const part of [fields.element, table.element]) part.toggleAttribute('data-let-go', true);
  // With nothing entered it leaves without asking. Otherwise a yes is needed before the entries
  // are dropped. An order that was opened is shown again; a new one gives way to the list of
  // orders.
  const cancel = async () => {
    if (hasEntered() && !(await confirmLeaving())) return;
    forgetEntered();
    if (cur) ctx.go('order', { order: cur.answer.order.qzid });
    else ctx.go('orders');
  };
  return [
    muted(leadLine(ctx, facts)),
    withAside(fields.element, check.element),
    card({ title, flush: true, class: 'p6-lines' }, table.element, noLines, toConfirm, sources),
    row({ wrap: true, justify: 'end' }, button('Cancel', { onClick: cancel }), save.element, submit.element),
  ];
}
