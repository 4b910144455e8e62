/** "Vessel details": the facts that none of her papers carries are typed here. */
import { bridge } from '#pages/kit/bridge';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { section, stack } from '#pages/kit/layout';
import { formSheet } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { unique } from '#shared/collections';
import { plural } from '#shared/text';
import { type JsonRecord, record } from '#shared/values';
import { type FactKey, factValue, originOf } from '#shared/vessel/facts';
import { check } from './check';
import { GROUPS, VESSEL_FIELDS, type VesselField } from './fields';

/**
 * A hint for on-screen keyboards, which refuses nothing itself. Text and select have no entry, so
 * their input mode stays undefined.
 */
const KEYBOARDS: Partial<Record<VesselField['kind'], string>> = {
  imo: 'numeric',
  mmsi: 'numeric',
  int: 'numeric',
  year: 'numeric',
  decimal: 'decimal',
};

interface EditorOptions {
  mcId: number;
  label: string;
  /** Her particulars. */
  current: JsonRecord | null;
  /**
   * Runs after the core has answered a save, even if it refused some of the facts, and not after a
   * save that threw.
   */
  onSaved: () => void;
}

/**
 * Builds the input for one fact and keeps the value it opened with, against which a save is later
 * compared. A value read from a paper locks the field: it is shown but can't be typed over or
 * sent.
 */
function entryOf(fact: VesselField, current: JsonRecord | null) {
  const value = factValue(current, fact.key) ?? '';
  const origin = originOf(record(current?.sources)[fact.key]);
  // Both are needed: a value, and a document as its origin. An empty fact stays open for typing
  // even when a document is named as its source.
  const paper = value && origin?.kind === 'document' ? origin.title : null;
  const title = paper ? `Read from ${paper} — add a newer paper to change it` : undefined;
  const common = { value, disabled: paper !== null };
  // The blank choice lets a fact be unset. The present value is added so that a word outside the
  // list is still shown as chosen; unique drops it when the list already has it.
  const choices =
    fact.options && unique(['', ...fact.options, value]).map((each) => ({ value: each, label: each || 'Not set' }));
  const attributes = { title, spellcheck: 'false', inputmode: KEYBOARDS[fact.kind] };
  const input = choices
    ? select(choices, { ...common, attributes: { title } })
    : textInput({ ...common, placeholder: fact.hint, attributes });
  const element = field(fact.unit ? `${fact.label} (${fact.unit})` : fact.label, input, { wide: fact.key === 'name' });
  if (paper) element.querySelector('label')?.append(muted(` · ${paper}`));
  return { fact, value, input, element, isLocked: paper !== null };
}

/**
 * The number is that of the facts the core refused, not of those it saved.
 */
function savedWords(refused: number): string {
  if (refused === 0) return 'Vessel details saved';
  return `Saved — ${plural(refused, 'fact comes', 'facts come')} from her papers and stayed`;
}

export function openVesselEditor({ mcId, label, current, onSaved }: EditorOptions): void {
  const entries = VESSEL_FIELDS.map((fact) => entryOf(fact, current));
  // Locked facts are drawn with the others but take no part in the focus, the checks or the save.
  const open = entries.filter(({ isLocked }) => !isLocked);

  // Gives null once the core has answered, or the words of the error, in which case onSaved does
  // not run.
  async function send(typed: Partial<Record<FactKey, string>>): Promise<string | null> {
    const touched = open.filter(({ fact }) => fact.key in typed);
    // For each fact sent, the core also gets the value that the sheet opened with.
    const opened = Object.fromEntries(touched.map(({ fact, value }) => [fact.key, value]));
    try {
      toast(savedWords((await bridge.vesselSaveTyped(mcId, typed, opened)).refused.length));
    } catch (error) {
      return ipcErrorText(error, 'Could not save the vessel details');
    }
    // Outside the try, so an error thrown here is not reported as a failed save.
    onSaved();
    return null;
  }

  // Stops at the first entry that fails its check, so nothing is sent until every changed fact
  // passes.
  function save() {
    const typed: Partial<Record<FactKey, string>> = {};
    for (const { fact, value, input } of open) {
      // A value that came from elsewhere may be longer or older than this sheet would take.
      if (input.value === value) continue;
      const checked = check(fact, input.value);
      if ('error' in checked) return { error: checked.error, field: input };
      // The checked form can equal the old one: "012" typed over a stored "12" is no change and is
      // not sent.
      if (checked.value !== value) typed[fact.key] = checked.value;
    }
    // Runs even when nothing was changed; the core then gets an empty set.
    return send(typed);
  }

  // Facts are matched to their group as objects, not by key, so a copied field would vanish from
  // the sheet.
  const groups = Object.entries(GROUPS).map(([title, facts]) => {
    const elements = entries.filter(({ fact }) => facts.includes(fact)).map(({ element }) => element);
    return section({ title }, fieldGrid(2, elements));
  });
  const advice =
    'Leave anything you do not have yet — the dashboard shows it as a field to add. The IMO number is checked against its check digit.';
  formSheet({
    title: 'Vessel details',
    note: `${label} · kept with this company and synced to ${SERVICE_NAME}`,
    width: 680,
    body: stack({ gap: 5 }, groups, muted(advice)),
    focus: open[0]?.input,
    onSubmit: save,
  });
}
