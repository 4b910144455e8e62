/** Under a document whose VAT is in doubt: what its lines probably are, and the ways to settle it. */
import type { KnownNature } from '#core/vat/natures';
import type { VatProposal, VatSuggestion } from '#core/vat/passes/suggestions';
import type { SupplierRule } from '#core/vat/profile/record';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el, fill } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { muted, strong } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import type { Tone } from '#pages/kit/tone';
import { naturesWith } from '#pages/tax/vat-tab/law';
import { CHOICES, isWorthShowing, outcomeWords, proposalWords, ruleWords } from './words';
import './vat-suggestion.css';

/**
 * The write side of the box, already bound to one invoice, supplier and company. The drawing
 * functions below receive it and pass on just a nature and line numbers, so none of them needs to
 * know the bridge.
 */
interface Decisions {
  supplier: string;
  forInvoice(nature: KnownNature, lines: readonly number[]): Promise<void>;
  /** No nature forgets the supplier's rule. */
  forSupplier(nature: KnownNature | null): Promise<void>;
}

/**
 * Sent as the reason with both kinds of confirmation; forgetting a rule sends null instead.
 */
const CONFIRMED = 'Confirmed from Tolvik’s suggestion';

/**
 * Binds the two writes to the suggestion that was loaded. The box builds a fresh set after each
 * load, so the rule and supplier used here are those of the content on screen.
 */
function decisionsOn(
  { invoiceId, supplier, rule }: VatSuggestion,
  mcId: number,
  onSaved: () => Promise<void>,
): Decisions {
  // Takes a write that is already under way. A rejected call is turned into the same shape as a
  // refused one, so both end in one error toast, and onSaved runs only after a write that
  // succeeded. On failure the box keeps its content and the person can try again.
  async function save(write: Promise<{ ok: true } | { ok: false; error: string }>, saved: string): Promise<void> {
    const answer = await write.catch((error: unknown) => ({ ok: false, error }) as const);
    if (!answer.ok) return toastError(answer.error, 'Could not save');
    toast(saved);
    await onSaved();
  }
  return {
    supplier: supplier.name,
    forInvoice(nature, lines) {
      // The determination is read at the click, not taken from the suggestion, and naturesWith
      // builds the override from its lines plus the chosen ones. No determination counts as an
      // empty list. If this read fails, the rejection passes down the chain into save and is
      // reported there.
      const write = bridge.vatDetermination(invoiceId).then((determination) => {
        const lineNature = naturesWith(determination?.lines ?? [], lines, nature);
        return bridge.vatDocOverrideSet(invoiceId, { lineNature, reason: CONFIRMED });
      });
      return save(write, 'Saved for this invoice');
    },
    forSupplier(nature) {
      const saved = nature
        ? `Saved: ${supplier.name}’s invoices are read this way at this company`
        : `${supplier.name}: back to Tolvik’s own reading`;
      // The rule in force may stand under another number than the document's.
      const named = nature || !rule ? supplier : { name: rule.name || supplier.name, vat: rule.vat };
      // With a nature the rule is written for the document's supplier. With null and a rule in
      // force, the rule's own VAT number is sent, because a rule kept under another number would
      // not be matched by the document's; an empty rule name falls back to the supplier's.
      return save(bridge.vatSupplierRuleSet(mcId, named, nature, nature && CONFIRMED), saved);
    },
  };
}

/**
 * A select with the buttons that act on it. The choice lives in this closure, starts as null and
 * is shared by the select and the buttons, so both handlers test it before they write.
 */
function chooser(decide: Decisions, lines: readonly number[]): HTMLElement {
  let nature: KnownNature | null = null;
  const look = { size: 'small', disabled: true } as const;
  const forInvoice = () => nature && decide.forInvoice(nature, lines);
  // Without line numbers there is nothing to override on the invoice, so only the supplier button
  // is drawn.
  const buttons = [
    ...(lines.length > 0 ? [button('For this invoice', { ...look, onClick: forInvoice })] : []),
    button(`Always for ${decide.supplier}`, { ...look, onClick: () => nature && decide.forSupplier(nature) }),
  ];
  const natures = select<KnownNature | ''>([{ value: '', label: 'They are…' }, ...CHOICES], {
    label: 'What these lines are',
    onChange(chosen) {
      // The first option has an empty value, which becomes null: going back to it disables the
      // buttons again.
      nature = chosen || null;
      for (const control of buttons) control.disabled = !nature;
    },
  });
  return el('div', { class: 'vat-suggest-chooser' }, natures, buttons);
}

/**
 * A link that turns into the chooser in its own place. The chooser is built at the click and
 * focused after the swap, since an element outside the page cannot take focus; without that,
 * keyboard users would lose their place when the link goes.
 */
function chooserLink(label: string, decide: Decisions, lines: readonly number[]): HTMLElement {
  const link = linkButton(label, () => {
    const choices = chooser(decide, lines);
    link.replaceWith(choices);
    choices.querySelector('select')?.focus();
  });
  return link;
}

function keyed(key: string, tone: Tone, sentence: string): HTMLElement {
  return el('p', {}, chip(key, tone), ' ', sentence);
}

/** What is `told` above them is not said again. */
function proposalLines(proposal: VatProposal, decide: Decisions, told: string): Child[] {
  const { nature, lines, outcome } = proposal;
  const cites = outcome.cites.map(({ ref, text }) => chip(ref, 'neutral', { title: text }));
  return [
    el('p', {}, strong('Tolvik suggests: '), proposalWords(proposal)),
    el('p', {}, `Then: ${outcomeWords(proposal)}`),
    !outcome.summary.endsWith(told) && muted(outcome.summary),
    cites.length > 0 && row({ wrap: true, gap: 1 }, cites),
    row(
      { wrap: true },
      button('Use for this invoice', {
        size: 'small',
        // Accepting writes the proposal's own nature to its own lines, without passing through the
        // chooser.
        onClick: () => decide.forInvoice(nature, lines),
      }),
      button(`Always for ${decide.supplier} here`, { size: 'small', onClick: () => decide.forSupplier(nature) }),
      chooserLink('Something else…', decide, lines),
    ),
  ];
}

/** What was said of a supplier may also be what leaves a document in doubt. */
function ruleLines(rule: SupplierRule, lines: readonly number[], decide: Decisions): Child[] {
  const forget = linkButton('Forget', () => decide.forSupplier(null));
  return [
    keyed('VAT', 'neutral', ruleWords(decide.supplier, rule)),
    row({ wrap: true, gap: 3 }, chooserLink('Change', decide, lines), forget),
  ];
}

/**
 * Picks what the box says, and the order of the cases matters. In doubt, a proposal comes before
 * an existing rule, and a rule before the bare chooser; a document with none of these gets only
 * the doubt and a note.
 */
function contentOf({ inDoubt, rule, current, proposal, toSay }: VatSuggestion, decide: Decisions): Content {
  if (inDoubt) {
    // The first review reason, or the summary when there is none. The same text goes to
    // proposalLines as `told`, which leaves out an outcome summary ending in it.
    const reason = current.review[0] ?? current.summary;
    const doubt = keyed('VAT · to check', 'warn', reason);
    if (proposal) return [doubt, ...proposalLines(proposal, decide, reason)];
    if (rule) return [doubt, ...ruleLines(rule, toSay, decide)];
    if (toSay.length > 0) return [doubt, chooser(decide, toSay)];
    const noProposal = 'This is about the document itself — a person decides; Tolvik has no treatment to suggest.';
    return [doubt, current.review.length > 0 && muted(noProposal)];
  }
  if (rule) return ruleLines(rule, toSay, decide);
  // Reached without doubt and without a rule. isWorthShowing lets such a suggestion through only
  // when profileNeeded is set, which is why this can speak of the VAT profile.
  return keyed(
    'VAT',
    'warn',
    'Its treatment waits on the company’s VAT profile — where the company is established and whether it is a taxable person. Confirm it in VAT & tax.',
  );
}

/** Answers the box at once, hidden. It shows itself when there is something to decide. */
export function vatSuggestBox(
  invoiceId: number,
  mcId: number,
  onChanged: () => unknown,
  { onlyWithProposal = false }: { onlyWithProposal?: boolean } = {},
): HTMLElement {
  const box = el('div', { class: 'vat-suggest', hidden: '' });
  async function load(): Promise<void> {
    // A failed request counts as no suggestion: the box stays hidden and no error is shown.
    const suggestion = await bridge.vatSuggest(invoiceId).catch(() => null);
    const isShown = suggestion && isWorthShowing(suggestion, onlyWithProposal);
    box.hidden = !isShown;
    fill(box, isShown && contentOf(suggestion, decisionsOn(suggestion, mcId, afterSave)));
  }
  async function afterSave(): Promise<void> {
    // The box is loaded anew before the caller hears of the change, so it already reflects the
    // saved decision when onChanged runs.
    await load();
    await onChanged();
  }
  void load();
  return box;
}
