/** The company's facts, each with its source and with what the register says against it. */
import { bridge } from '#pages/kit/bridge';
import { type ChipWords, chip, wordsChip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { promptText } from '#pages/kit/sheets/prompt';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { ProfileColumn } from '#shared/company/card/paths';
import { oneLine } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { smallButton } from '../checks/parts';
import { shortDate } from '../checks/words';
import { labelled, orDash, valueRow } from '../parts';
import type { ComparedLine, Holder } from './holder';
import { lookupOf } from './model';

/**
 * Keyed by the source that a Fact carries. With "satisfies" the exact keys stay known to the type
 * checker while each entry is still checked as chip words.
 */
const HOLDER_SOURCE = {
  registry: { text: 'register', tone: 'ok', title: 'As the official company register states it.' },
  document: { text: 'document', tone: 'ok', title: 'Read from one of the company’s documents.' },
  operator: { text: 'entered', tone: 'neutral', title: 'Entered by a person.' },
  bank: { text: 'bank', tone: 'neutral', title: 'As the bank holds it.' },
  inferred: { text: 'Tolvik’s AI', tone: 'warn', title: 'Looked up by Tolvik’s AI — check it.' },
} satisfies Record<string, ChipWords>;

interface Fact {
  label: string;
  value: string | null | undefined;
  source: string | null | undefined;
  /** Left out for a fact that only the register has. */
  field?: ProfileColumn;
  /**
   * Counts only together with a field; factLine ignores it without one.
   */
  isEditable?: boolean;
}

/**
 * For display only. A date is shortened and other text is put on one line, while editFact gets the
 * raw value, so a multi-line address keeps its lines in the prompt.
 */
function shownAs(field: ProfileColumn | undefined, value: string | null | undefined): string {
  return field === 'incorporation_date' ? shortDate(value) : oneLine(value ?? '');
}

/**
 * A known source gets its chip even when the value is empty. Without a known source, a chip
 * appears only for an empty value, and its words depend on whether the card has a field for the
 * fact; a value of unknown source stands without a chip.
 */
function sourceChip({ source, value, field }: Fact): Content {
  if (isKeyOf(source, HOLDER_SOURCE)) return wordsChip(HOLDER_SOURCE[source]);
  return !value && chip(field ? 'not on file' : 'from the register, once checked');
}

function factLine(holder: Holder, fact: Fact): HTMLElement {
  const { label, value, field, isEditable } = fact;
  const shown = valueRow([orDash(shownAs(field, value)), sourceChip(fact)].flat());
  // The row is not a button, so focus and the space bar are added by hand. Acting on keyup means
  // that a key held down opens one prompt, not several.
  if (field && isEditable) {
    const edit = () => editFact(holder, field, fact);
    Object.assign(shown, { title: 'Click to edit', tabIndex: 0 });
    shown.toggleAttribute('data-editable', true);
    shown.addEventListener('click', edit);
    shown.addEventListener('keyup', ({ key }) => key === ' ' && edit());
  }
  // A fact without a field matches no compared line, so nothing is said against it.
  const compared = holder.state.lines.find((line) => line.field === field);
  return labelled(label, shown, compared && registerSays(holder, compared));
}

function editFact(holder: Holder, field: ProfileColumn, { label, value }: Fact): Promise<unknown> {
  return promptText({
    title: label,
    label,
    value: value ?? '',
    multiline: field === 'registered_address',
    async onSubmit(text) {
      // The answer carries the new profile. Handing it to changed() spares reading the profile
      // again; only the compared lines are read.
      const profile = await bridge.companyProfileSetField(holder.companyId, field, text, value ?? null);
      toast('Saved');
      await holder.changed(profile);
    },
  });
}

/**
 * Says nothing when the register has no value or the line is in another state. A gap shows the
 * register's value without a button, since lookupActions offers one button for filling the gaps
 * together. For a difference, a locked field gets an explanation in place of the button.
 */
function registerSays(holder: Holder, line: ComparedLine): Content {
  const { field, state, register } = line;
  if (!register || (state !== 'differs' && state !== 'gap')) return null;
  const choice = holder.lockedField(field)
    ? muted('verified on the card — Tolvik corrects it')
    : smallButton('Use the register’s', () => takeFromRegister(holder, line));
  return row({ wrap: true }, muted('The register says'), shownAs(field, register), state === 'differs' && choice);
}

/**
 * A rejected call is turned into the same shape as a refusal, so both end in the note and leave
 * the facts unread. No profile is passed on after success, so changed() fetches it.
 */
async function takeFromRegister(holder: Holder, { field, label }: ComparedLine): Promise<void> {
  const { error } = await bridge
    .companyProfileFromRegistry(holder.companyId, [field])
    .catch((failure) => ({ error: ipcErrorText(failure, 'No answer') }));
  if (error) return holder.say(error);
  toast(`${label}: the register’s`);
  await holder.changed();
}

/**
 * Neither fact has a field, so neither can be edited or compared. The source is 'registry' only
 * when there is a value; otherwise sourceChip says that it comes once checked.
 */
function registerOnlyFacts({ state }: Holder): { form: Fact; status: Fact } {
  const company = lookupOf(state.list)?.summary?.company;
  const fact = (label: string, value: string | null | undefined) => ({ label, value, source: value && 'registry' });
  return { form: fact('Legal form', company?.type), status: fact('Status', company?.registry_status) };
}

function factOf({ label, card, cardSource, field }: ComparedLine): Fact {
  return { label, value: card, source: cardSource, field };
}

/** What only the register knows, and the lines where it differs from the card or fills a gap. */
export function registerFacts(holder: Holder): HTMLElement[] {
  const { form, status } = registerOnlyFacts(holder);
  // The same condition as in registerSays, so every line listed here has the register's value
  // beneath the card's. These facts are not marked editable.
  const open = holder.state.lines.filter(({ state, register }) => register && (state === 'differs' || state === 'gap'));
  return [form, status, ...open.map(factOf)].map((fact) => factLine(holder, fact));
}

export function holderFacts(holder: Holder): HTMLElement[] {
  const { profile, lines } = holder.state;
  const { form, status } = registerOnlyFacts(holder);
  const own = (label: string, field: ProfileColumn, value: string | null | undefined): Fact => ({
    label,
    value,
    source: profile?.sources[field]?.source,
    field,
    isEditable: true,
  });
  // VAT number and tax country appear only when they differ from the register; a gap in them adds
  // no row here. Their value comes from the compared line, not from the profile, but they can be
  // edited like the others.
  const taxLines = (['vat_number', 'tax_country'] as const).flatMap((field) =>
    lines.filter((line) => line.field === field && line.state === 'differs'),
  );
  return [
    own('Legal name', 'legal_name', profile?.legalName),
    own('Registration no.', 'registration_number', profile?.registrationNumber),
    form,
    own('Incorporated', 'incorporation_date', profile?.incorporationDate),
    own('Registered address', 'registered_address', profile?.registeredAddress),
    status,
    ...taxLines.map(({ label, field, card }) => own(label, field, card)),
  ].map((fact) => factLine(holder, fact));
}
