/*
 * Asks for a company's kind in a form sheet and carries out what follows from a save. The profile,
 * the choice and the access rows live in openKindSheet, and two paint functions redraw from them:
 * one the radio cards, the other the notes and the confirm button. The sheet is built before the
 * profile is read, and load fills it in afterwards. Moving to a personal account also reads who
 * can see it. After a save the change is announced, and a module that the new kind rules out is
 * left for the dashboard.
 */
import { personalOn, reloadPersonalState } from '#pages/companies/personal-state';
import { avatar } from '#pages/kit/avatar';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { setButtonLabel } from '#pages/kit/button';
import { radioGroup } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { formSheet } from '#pages/kit/sheets/form';
import { bullets, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { getRoute, navigate } from '#pages/navigation/routes';
import type { AccountProfile, CompanyKind } from '#shared/company-kind';
import { record, records, text, textOrNull } from '#shared/values';
import { announce } from '../changed';
import { KIND_ICONS } from './icons';
import { readProfile, saveKind } from './profile';
import {
  type AccessRow,
  accessLines,
  KIND_CHANGES,
  KIND_HINT,
  KIND_LABEL,
  kindSavedWords,
  kindSheetState,
  kindStatusLine,
  kindsOffered,
  PERSONAL_CHANGES,
  suggestionHead,
} from './words';

interface KindSheetOptions {
  /** The company's name. */
  name?: string;
  /**
   * Selected before the profile is read, and wins over the stored kind.
   */
  preset?: CompanyKind;
  onSaved?: (kind: CompanyKind) => void;
}

/** The people who can see the account, or the sentence that stands in their place. */
type Access = AccessRow[] | string;

const ACCESS_UNREAD = 'Who can see it could not be read — the People tab lists them.';
/**
 * Modules that are left once the kind is personal. 'voyage' is not among them because afterSaving
 * leaves it for every kind but vessel.
 */
const NOT_FOR_PERSONAL = new Set(['tax', 'payroll', 'company', 'people', 'automations', 'assets']);

/** Lets the person choose a company's kind. Answers the saved kind, or null when nothing was saved. */
export async function openKindSheet(id: number, options: KindSheetOptions = {}): Promise<CompanyKind | null> {
  let profile: AccountProfile | null = null;
  let chosen = options.preset ?? null;
  let access: Access | null = null;
  const status = el('span');
  const choices = el('div');
  const notes = stack({ gap: 4 });
  const form = formSheet({
    title: `What kind of account is ${options.name || 'this'}?`,
    note: status,
    body: [choices, notes],
    onSubmit: save,
  });
  // aria-labelledby outranks aria-label, so it has to go before the label below can count.
  form.card.removeAttribute('aria-labelledby');
  form.card.setAttribute('aria-label', 'Kind of account');

  function paintChoices(): void {
    const { mayChange } = kindSheetState(profile, chosen);
    status.textContent = kindStatusLine(profile);
    fill(choices, kindChoices(profile, chosen, mayChange, choose));
  }

  function paintNotes(): void {
    const { saveDisabled, blocked } = kindSheetState(profile, chosen);
    // An account that is personal already gets no warning, no access box and the plain 'Save'.
    const toPersonal = chosen === 'personal' && profile?.entityType !== 'personal';
    fill(
      notes,
      muted(toPersonal ? PERSONAL_CHANGES : KIND_CHANGES),
      toPersonal && access && accessBox(access),
      reasons(profile),
      blocked && banner({ tone: 'warn', text: blocked }),
    );
    setButtonLabel(form.confirm, toPersonal ? 'Make it personal' : 'Save');
    form.confirm.disabled = saveDisabled;
  }

  async function choose(kind: CompanyKind | null): Promise<void> {
    // access is its own guard: the placeholder set below is truthy, so choosing personal again
    // starts no second read, not even after a failed one.
    const readsAccess = kind === 'personal' && profile?.entityType !== kind && !access;
    chosen = kind;
    if (readsAccess) access = 'Reading who has access…';
    form.showError(null);
    paintNotes();
    if (!readsAccess) return;
    access = await readAccess(id);
    // paintNotes also sets the confirm button, so it must not run during a save or on a closed
    // sheet. It draws from the current choice, so someone who has moved on to another kind does
    // not get the access box.
    if (!form.signal.aborted && !form.isBusy()) paintNotes();
  }

  async function save(): Promise<string | null> {
    const saved = await saveKind(bridge, id, profile, chosen);
    if (!saved.ok) return saved.error;
    profile = saved.profile;
    return null;
  }

  async function load(): Promise<void> {
    profile = await readProfile(id);
    if (form.signal.aborted) return;
    // choose runs as far as its first await before it returns, so chosen is set when paintChoices
    // draws the cards. A preset, or a choice made during the read, wins over the stored kind.
    void choose(chosen ?? profile?.entityType ?? null);
    paintChoices();
    (choices.querySelector<HTMLElement>(':checked:enabled') ?? choices.querySelector('input'))?.focus();
  }

  paintChoices();
  paintNotes();
  // With a preset, paintNotes has just enabled the button, because an unread profile counts as
  // changeable. This holds it back until the notes are painted again.
  form.confirm.disabled = true;
  void load();
  if (!(await form.done) || !chosen) return null;
  afterSaving(id, chosen, access, options);
  return chosen;
}

function kindChoices(
  profile: AccountProfile | null,
  value: CompanyKind | null,
  mayChange: boolean,
  onChange: (kind: CompanyKind) => void,
): HTMLElement {
  // Personal is also offered when it is already stored or selected, so that the radio group has a
  // card for its value.
  const choices = kindsOffered(profile?.entityType ?? null, personalOn() || value === 'personal').map((kind) => ({
    value: kind,
    label: KIND_LABEL[kind],
    hint: KIND_HINT[kind],
    icon: KIND_ICONS[kind],
  }));
  return radioGroup(choices, { label: 'Kind of company', value, cards: true, disabled: !mayChange, onChange });
}

function reasons(profile: AccountProfile | null): Content {
  const suggestion = profile?.suggestion;
  if (!suggestion?.reasons.length) return null;
  return stack({ gap: 1, class: 'k-muted' }, strong(suggestionHead(suggestion, false)), bullets(suggestion.reasons));
}

function accessBox(access: Access): HTMLElement {
  const people = (rows: AccessRow[]) =>
    list(accessLines(rows).map(({ name, role }) => listRow({ start: avatar(name), title: name, end: muted(role) })));
  return stack(
    { gap: 1 },
    strong('These people can see this account'),
    typeof access === 'string' ? muted(access) : people(access),
  );
}

async function readAccess(id: number): Promise<Access> {
  const answer = record(await bridge.personalCall('access', id).catch(() => null));
  // A rejected call and a refusal both end as a sentence, which accessBox shows in place of the
  // list.
  if (answer.ok !== true) return text(answer.error) || ACCESS_UNREAD;
  return records(answer.data).map((row) => ({
    name: text(row.name),
    role: textOrNull(row.role),
    title: textOrNull(row.title),
    status: text(row.status),
    isOwner: row.isOwner === true,
  }));
}

function afterSaving(id: number, kind: CompanyKind, access: Access | null, { onSaved }: KindSheetOptions): void {
  // access is still a sentence when its read failed or had not finished at the save; the toast
  // then leaves out the count.
  toast(kindSavedWords(kind, Array.isArray(access) ? access.length : null));
  announce(id);
  onSaved?.(kind);
  void reloadPersonalState();
  const { mcId, module } = getRoute();
  // From 'voyage', a change to shore, holding or personal leads away; from 'tax', only personal
  // does.
  const isGone = module === 'voyage' ? kind !== 'vessel' : kind === 'personal' && NOT_FOR_PERSONAL.has(module);
  if (mcId === id && isGone) navigate({ mcId, module: 'dashboard' }, 'event');
}
