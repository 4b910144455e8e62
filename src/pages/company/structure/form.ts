/*
 * Builds the form that adds or edits one link of a company, for owning and managing alike. The
 * other company is either picked from a list or typed by name and UID, and both sets of controls
 * exist from the start, so switching between them hides one and loses nothing typed. Roles live in
 * a set that the pills change in place. On a check, the controls are read as they stand at that
 * moment and handed to checkLink, which returns the body to save or an objection.
 */
import type { NetworkRecord } from '#core/sharing/records/local';
import { choicePill } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { affixed, amountInput, field, fieldGrid, select, textInput } from '#pages/kit/field';
import { segmented } from '#pages/kit/tabs';
import type { LinkKind } from '#shared/company/relations';
import { joinPresent } from '#shared/text';
import { KIND_LABEL } from '../kind/words';
import { FOCUSED_FIRST, type RecordScreen, recordForm } from '../record-parts';
import { checkLink, EXAMPLE_UID, type HeldLink, MANAGEMENT_ROLES, percent, type Structure } from './model';

const WORDS = {
  owns: { company: 'Owned company', title: 'Add an owned company', save: 'Add owned company' },
  manages: { company: 'Managed company', title: 'Add a managed company', save: 'Add managed company' },
};

/**
 * What the screen remembers of the open form. The kind is kept beside the record because a link
 * being added has no record to tell which section it belongs to.
 */
export interface LinkForm {
  kind: LinkKind;
  /** Null while adding. */
  recordId: string | null;
}

/**
 * Changes the caller's set in place, and the form's check later reads that same set.
 */
function rolesField(chosen: Set<string>): HTMLElement {
  const pills = [...MANAGEMENT_ROLES].map(([key, label]) => {
    const onClick = () => {
      // delete answers false when the key was not in the set, so one line switches a role on or
      // off.
      if (!chosen.delete(key)) chosen.add(key);
      pill.setAttribute('aria-pressed', String(chosen.has(key)));
    };
    const pill = choicePill(label, { key, pressed: chosen.has(key), onClick });
    return pill;
  });
  return field('Roles', el('div', { class: 'k-row', role: 'group', 'aria-label': 'Roles' }, pills));
}

export function renderForm(
  screen: RecordScreen<LinkForm>,
  structure: Structure,
  kind: LinkKind,
  edited: HeldLink<NetworkRecord> | null,
): HTMLElement {
  const words = WORDS[kind];
  // The company itself is left out, as it cannot be its own target. filter makes a new array, so
  // the sort leaves the order of structure.companies alone.
  const others = structure.companies
    .filter(({ id }) => id !== structure.mcId)
    .sort((a, b) => a.label.localeCompare(b.label))
    .map((other) => ({
      value: `${other.id}`,
      label: joinPresent([other.label, other.kind && KIND_LABEL[other.kind]]),
    }));
  // An edited link whose target was not found among the companies; its stored name and UID fill
  // the typed fields.
  const outside = edited?.target ? null : edited;
  let isLocal = others.length > 0 && !outside;

  const company = select([{ value: '', label: 'Choose a company…' }, ...others], {
    label: 'Company',
    value: edited?.target?.id.toString(),
    attributes: FOCUSED_FIRST,
  });
  const name = textInput({ value: outside?.toLabel ?? '', placeholder: 'Company name', attributes: FOCUSED_FIRST });
  const uid = textInput({ value: outside?.toUid ?? '', placeholder: `Optional — e.g. ${EXAMPLE_UID}`, mono: true });
  const share = amountInput({ value: edited?.shareBp ? percent(edited.shareBp) : '', placeholder: '100' });
  // Stored keys may differ in case, while the pills use lower-case ones: 'ISM' must become 'ism'
  // to show as pressed.
  const roles = new Set(edited?.roles.map((key) => key.toLowerCase()));

  const local = fieldGrid(2, field(words.company, company));
  const external = fieldGrid(2, field('Company name', name), field('Tolvik UID', uid));
  const paintMode = () => {
    local.hidden = !isLocal;
    external.hidden = isLocal;
    company.toggleAttribute('data-first', isLocal);
  };
  const modes = [
    { value: 'local', label: 'A company on this Mac', disabled: others.length === 0 },
    { value: 'external', label: 'Another company' },
  ];
  const onChange = (mode: string) => {
    isLocal = mode === 'local';
    paintMode();
    // Focus follows the repaint, because a hidden control cannot take it.
    (isLocal ? company : name).focus();
  };
  paintMode();

  const check = () => {
    // Only the visible mode counts; whatever is left in the hidden fields is ignored.
    const to = isLocal ? { mcId: company.value } : { name: name.value, uid: uid.value };
    return checkLink(structure, { kind, to, share: share.value, roles }, edited?.stored ?? null);
  };
  return recordForm(
    screen,
    {
      label: edited ? 'Edit link' : words.title,
      saveLabel: edited ? 'Save' : words.save,
      kind: 'relation',
      stored: edited?.stored ?? null,
      fields: { company, name, uid, share },
      check,
    },
    segmented(modes, { label: 'Which company', value: isLocal ? 'local' : 'external', onChange }),
    local,
    external,
    kind === 'owns'
      ? el('div', { class: 'cr-share' }, field('Share', affixed(share, { end: '%' })))
      : rolesField(roles),
  );
}
