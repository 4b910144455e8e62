/** Adds a supplier, or changes one. */
import { bridge } from '#pages/kit/bridge';
import { choicePill } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { sinceOpened } from '#pages/kit/opened';
import { CURRENCIES } from '#pages/payments/requests/words';
import { unique } from '#shared/collections';
import { currencyOf } from '#shared/provisioning/order/rules';
import { capitalize, joinPresent, plural } from '#shared/text';
import { oneOf } from '#shared/values';
import type { ProvContext } from '../frame/context';
import { done } from '../kit/answers';
import { p6Sheet } from '../kit/form-sheet';
import { part } from '../kit/marks';
import { LANGUAGE_WORDS } from '../words/tables';
import { linkFields } from './link';
import { KINDS, type SupplierRow, TERMS_WORDS, typeWord } from './words';

const LANGUAGES = (['en', 'fr', 'it', 'es'] as const).map((value) => ({ value, label: LANGUAGE_WORDS[value] }));

/** Pro-forma is no choice for others, but a supplier who has it keeps it. */
function termsChoices(own: string | null | undefined) {
  const offered = (['on_account', 'card', 'cash'] as const).map((value) => ({ value, label: TERMS_WORDS[value] }));
  // A supplier on "cash" gets three choices; one on "proforma" gets those three with Pro-forma
  // after them.
  return own === 'proforma' ? [...offered, { value: own, label: TERMS_WORDS.proforma }] : offered;
}

/** The kinds that are offered, and those that the supplier has beside them. */
function kindField(own: readonly string[], onChange: () => void) {
  // This set is the field's state and a copy, so pressing pills leaves the row's own list
  // unchanged.
  const chosen = new Set(own);
  // A supplier with "service" and "agent" gets seven pills: the six offered and Agent. Without its
  // own kinds in the list, Agent would stay chosen and be saved with no pill to turn it off.
  const pills = unique<string>([...KINDS, ...own]).map((kind) => {
    const pill: HTMLElement = choicePill(capitalize(typeWord(kind)), {
      key: `Kind ${kind}`,
      pressed: chosen.has(kind),
      onClick() {
        // delete() tells whether the kind was there, so one line toggles it. A kind that is
        // removed and added again moves to the end of the saved list.
        if (!chosen.delete(kind)) chosen.add(kind);
        pill.ariaPressed = String(chosen.has(kind));
        // Comes after the set has changed, because the check it triggers reads chosen().
        onChange();
      },
    });
    return pill;
  });
  const group = el('div', { class: 'k-row', 'data-wrap': '', role: 'group', 'aria-label': 'Kind' }, pills);
  const element = el('div', { class: 'sheet-field', 'data-wide': '' }, el('span', { class: 'k-muted' }, 'Kind'), group);
  return { element, chosen: () => [...chosen] };
}

function listed(text: string): string[] {
  // An empty piece becomes an empty array, which flatMap drops: "Antibes, , Cannes," gives Antibes
  // and Cannes, and an empty field gives no ports.
  return text.split(',').flatMap((part) => part.trim() || []);
}

export async function openSupplierSheet(ctx: ProvContext, row: SupplierRow | null): Promise<void> {
  // The suppliers are read only for the count under the title, which is left out when that read
  // fails. Without counterparties the sheet still opens.
  const [all, counterparties] = await Promise.all([
    bridge.provSuppliers(ctx.mcId).catch(() => null),
    bridge.provCounterparties(ctx.mcId).catch(() => []),
  ]);
  // The screen may have been left while the reads ran; no sheet is opened then.
  if (ctx.s.signal.aborted) return;

  const name = textInput({ value: row?.name });
  // `form` is declared further down, which works because this callback runs only on a press.
  // Calling it while the fields are being built would throw.
  const kinds = kindField(row?.types ?? [], () => form.check());
  const ports = textInput({ value: row?.ports.join(', '), placeholder: 'Antibes, Cannes' });
  // A language outside the four offered finds no match, so no value is preselected.
  const language = select(LANGUAGES, {
    value: LANGUAGES.find(({ value }) => value === row?.language)?.value,
    placeholder: 'Choose a language',
  });
  const termsOffered = termsChoices(row?.terms);
  const terms = select(termsOffered, {
    value: termsOffered.find(({ value }) => value === row?.terms)?.value,
    placeholder: 'Choose terms',
  });
  // The usual currency goes first in the list, so one that is missing from CURRENCIES can still be
  // kept.
  const usual = row ? currencyOf(row) : ctx.ccy();
  const currency = select(
    unique([usual, ...CURRENCIES]).map((value) => ({ value, label: value })),
    { value: usual },
  );
  const lead = textInput({ value: row?.lead_days?.toString(), attributes: { inputmode: 'numeric' } });
  const whatsapp = textInput({ value: row?.whatsapp ?? '', placeholder: '+33 6 …' });
  const email = textInput({ value: row?.email ?? '', placeholder: 'orders@…', attributes: { inputmode: 'email' } });
  const link = linkFields(counterparties, row?.counterparty ?? null);

  // Gives the first problem in the sequence of the checks, or null when the sheet may be saved.
  // The e-mail may be empty; otherwise it needs text on both sides of a single @, without spaces.
  function why(): string | null {
    if (!name.value.trim()) return 'Fill in the supplier’s name first';
    if (kinds.chosen().length === 0) return 'Choose its kind';
    if (!language.value) return 'Choose a language';
    // Empty passes, as lead days are optional, while "1.5" and "-3" are refused.
    if (!/^\d*$/.test(lead.value.trim())) return 'Lead days are whole days';
    // Orders go there by themselves.
    return /^([^\s@]+@[^\s@]+)?$/.test(email.value.trim()) ? null : 'That is not an e-mail address';
  }

  // Read at submit, after `why` has had its say. Blank lead days must become null explicitly,
  // because Number('') is 0 and would promise delivery the same day.
  const values = sinceOpened(row, () => ({
    name: name.value.trim(),
    types: kinds.chosen(),
    ports: listed(ports.value),
    language: language.value,
    terms: oneOf(terms.value, Object.keys(TERMS_WORDS)),
    currency: currency.value,
    lead_days: lead.value.trim() ? Number(lead.value) : null,
    whatsapp: whatsapp.value.trim() || null,
    email: email.value.trim() || null,
    counterparty: link.uid(),
  }));
  const form = p6Sheet({
    eyebrow: 'Provisioning · Suppliers',
    title: row?.name ?? 'Add a supplier',
    sub: joinPresent([ctx.label, all && `${plural(all.suppliers.length, 'supplier')} on the list`]),
    fields: [
      fieldGrid(
        2,
        field('Name', name, { wide: true }),
        kinds.element,
        field('Ports', ports, { wide: true }),
        field('Language', language),
        field('Terms', terms),
        field('Currency', currency, { hint: 'Orders to them are priced in it' }),
        field('Lead days', lead),
        field('WhatsApp', whatsapp),
        field('E-mail', email),
      ),
      part('Link to a company on Tolvik', fieldGrid(2, link.fields)),
    ],
    note: `Pick from your counterparties or paste their Tolvik UID. Once linked, their invoices to ${ctx.label} arrive in To Pay with their order.`,
    primary: row ? 'Save the supplier' : 'Add the supplier',
    width: 620,
    why,
    // An error is returned to the sheet instead of being thrown. After a success, done() is
    // started but not awaited, so the submit does not wait for it.
    async submit() {
      const answer = await bridge.provSupplierSave(ctx.mcId, row?.supplier ?? null, values());
      if (!answer.ok) return answer.error;
      void done(ctx, row ? 'Supplier saved' : `${name.value.trim()} added`);
    },
  });
}
