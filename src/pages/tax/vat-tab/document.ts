/** One document beside the list: its lines, what the law says of them, and what a person can do about it. */
import type { DeterminationWithHistory } from '#core/vat/assess';
import type { VatDetermination } from '#core/vat/determinations';
import type { ShownDocument } from '#core/vat/runs/record';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { copyAndSay } from '#pages/kit/copy-button';
import type { Child } from '#pages/kit/el';
import { type Choice, select } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { muted, strong, toned } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { vatSuggestBox } from '#pages/ledger/vat-suggestion';
import { sumBy, unique } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import type { TaxCompany } from '../company';
import { noted, subhead } from '../parts';
import { choicesOf, countryName, money } from '../words';
import { chargesWrongVat, correctionRequest, lawFacts, linesAsked, NATURES, naturesWith } from './law';

/**
 * Lines past this number are summed into one row, so the rows still add up to the total.
 */
const LINES_SHOWN = 8;
/**
 * Further references are cut off without a count.
 */
const CITES_SHOWN = 5;

/**
 * The values are text because they are the options of a list; shareButton turns the chosen one
 * back into a number.
 */
const DEDUCTIBLE = [
  { value: '100', label: 'All of its VAT' },
  { value: '50', label: 'Half of its VAT' },
  { value: '0', label: 'None of its VAT' },
];

export type ComparedPaper = NonNullable<DeterminationWithHistory['compareWith']>;

/**
 * The blocks below are built from this alone and keep nothing between drawings. The answer holds
 * what was determined, and the callbacks lead back to whoever opened the document.
 */
interface OpenDocument {
  company: TaxCompany;
  answer: DeterminationWithHistory;
  /** As the run lists it, with its vendor and number. */
  listed: Pick<ShownDocument, 'vendor' | 'number'> | undefined;
  /** The part that a company of taxed and other uses deducts, in percent. */
  proRataPct: number | null;
  openOther(other: ComparedPaper): unknown;
  /**
   * Awaited after an override is saved, and also handed to the suggestion box.
   */
  onChanged(): Promise<void>;
}

/**
 * Ten lines of 10 net with 19 VAT give eight rows of 10, then "2 more lines" with 20, then the VAT
 * with 19, and a total of 119. The total is added up here from the nets of the whole list and the
 * document's VAT.
 */
function linesOf({ lines, totals, currency, supplierCountry }: VatDetermination): HTMLElement {
  const netOf = (some: typeof lines) => sumBy(some, ({ net }) => net);
  const others = lines.slice(LINES_SHOWN);
  // Collects the different rates of the lines that carry VAT; a line without VAT, or without a
  // rate, gives an empty array, which flatMap drops.
  const [rate, ...otherRates] = unique(lines.flatMap((line) => (line.vat !== 0 && line.rate) || []));
  // The rate is named when there is exactly one. Lines at 19 and 19 give " 19%", while 19 and 7
  // give no rate, since one figure would not fit the summed VAT.
  const rateWord = rate && otherRates.length === 0 ? ` ${rate}%` : '';
  return keyValues(
    [
      ...lines
        .slice(0, LINES_SHOWN)
        .map(({ description, net }) => [description || 'Line', money(net, currency)] as const),
      others.length > 0 && [plural(others.length, 'more line'), money(netOf(others), currency)],
      totals.vat !== 0 && [`${countryName(supplierCountry)} VAT${rateWord}`, money(totals.vat, currency)],
    ],
    { spread: true, total: ['Total', money(netOf(lines) + totals.vat, currency)] },
  );
}

/**
 * Facts marked as warnings are toned. The legal references are chips that keep the text of the law
 * in their tooltips, so the block stays short.
 */
function lawOf({ answer, company }: OpenDocument): HTMLElement {
  const facts = lawFacts(answer, company.clientLabel);
  return stack(
    { gap: 2, class: 'tax-ruled' },
    subhead('What the law says'),
    keyValues(facts.map(({ name, text, isWarning }) => [name, isWarning ? toned('warn', text) : text])),
    row(
      { wrap: true, gap: 1 },
      answer.cites.slice(0, CITES_SHOWN).map(({ ref, text }) => chip(ref, 'neutral', { title: text })),
    ),
  );
}

function copyRequest({ answer, listed, company }: OpenDocument): Promise<void> {
  // The account holder's name goes first; an empty or missing one falls back to the company's
  // label.
  const addressee = company.accountHolder?.name || company.clientLabel;
  const request = correctionRequest(answer, { vendor: listed?.vendor, number: listed?.number, addressee });
  return copyAndSay(request, 'The request is copied — paste it into an email to the supplier');
}

/**
 * Saves one change for the open document, then lets the opener bring itself up to date. The list
 * is passed in so that a refused choice can be taken back.
 */
async function saveOverride(
  { answer, onChanged }: OpenDocument,
  patch: Parameters<typeof bridge.vatDocOverrideSet>[1],
  list: HTMLSelectElement,
): Promise<void> {
  const saved = await orRefusal(bridge.vatDocOverrideSet(answer.invoiceId, { ...patch, reason: 'Set in the VAT tab' }));
  if (!saved.ok) {
    // The choice is cleared so that the same one can be picked again, as a list reports only a
    // change of value.
    list.value = '';
    return toastError(saved.error, 'Could not save');
  }
  toast('Saved — the run is prepared again');
  // Reached only after a successful save: a refusal returns earlier and leaves the shown document
  // as it was.
  await onChanged();
}

/** A button that becomes a list, from which one choice is saved. */
function chooser<Value extends string>(
  words: string,
  label: string,
  options: readonly Choice<Value>[],
  save: (value: Value, list: HTMLSelectElement) => Promise<void>,
): HTMLElement {
  return button(words, {
    onClick(control) {
      // The handler below names this constant inside its own initializer. That works because it
      // runs on a later choice, when the constant is set, and it is why the type is written out.
      const choices: HTMLSelectElement = select(options, {
        label,
        placeholder: 'Choose…',
        onChange: (value) => void save(value, choices),
      });
      // The list must be in the page before it can take the focus, which would otherwise be lost
      // together with the button it replaces.
      control.replaceWith(choices);
      choices.focus();
    },
  });
}

function natureButton(open: OpenDocument): HTMLElement {
  return chooser('Set what the line is', 'What the line is', choicesOf(NATURES), async (nature, list) => {
    // The chosen nature applies to the lines that linesAsked returns, passed on by their index.
    // naturesWith also gets the full set of lines, and its result is saved as one value.
    const asked = linesAsked(open.answer).map(({ index }) => index);
    await saveOverride(open, { lineNature: naturesWith(open.answer.lines, asked, nature) }, list);
  });
}

/** Where the law leaves it to what the money was for, as with a restaurant's bill, only a person can tell. */
function shareButton(open: OpenDocument): HTMLElement {
  const { proRataPct } = open;
  // Built even when there is no usual share, and then left out of the offer by the next line.
  const usual = { value: String(proRataPct), label: `${proRataPct}% of its VAT, as usual` };
  // A company with a usual share of, say, 60 finds "60% of its VAT, as usual" ahead of the three
  // fixed choices.
  const offered = proRataPct === null ? DEDUCTIBLE : [usual, ...DEDUCTIBLE];
  return chooser('Set what can be deducted', 'What can be deducted', offered, (share, list) =>
    saveOverride(open, { deductiblePct: Number(share) }, list),
  );
}

/**
 * The buttons depend on the answer: the request for a correction appears when the wrong VAT was
 * charged, the share to deduct on purchases, and the other paper when there is one to compare
 * with. Setting the nature of the line is offered in each case.
 */
export function documentBlocks(open: OpenDocument): Child[] {
  const { answer, listed, company } = open;
  const { supplierCountry, supplierVat, compareWith } = answer;
  const numbers = joinPresent([
    listed?.number && `No. ${listed.number}`,
    supplierVat ? joinPresent([supplierCountry, 'VAT number', supplierVat], ' ') : 'no VAT number on it',
  ]);
  return [
    noted(strong(listed?.vendor || 'Document'), numbers),
    linesOf(answer),
    lawOf(open),
    vatSuggestBox(answer.invoiceId, company.managedClientId, open.onChanged, { onlyWithProposal: true }),
    row(
      { wrap: true },
      chargesWrongVat(answer) &&
        button('Copy a request for a corrected invoice', { kind: 'primary', onClick: () => copyRequest(open) }),
      natureButton(open),
      answer.direction === 'purchase' && shareButton(open),
      compareWith && button('Open the other paper', { onClick: () => open.openOther(compareWith) }),
    ),
    muted('Nothing is sent from here: a request is written for you to send.'),
  ];
}
