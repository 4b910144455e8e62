/*
 * Draws the kind of a company and keeps that line current. kindRow reads the profile, and paint
 * fills the value and the reasons from it, with buttons where mayChangeKind allows them and plain
 * words where it does not. Choosing goes through the sheet and then a fresh read, while confirming
 * or taking the suggestion saves directly and paints the answer. Reads, saves and AI answers share
 * paint, and a counter drops a read that has been overtaken.
 */
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { bullets, muted, strong } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import type { AccountProfile, CompanyKind } from '#shared/company-kind';
import { readProfile } from './profile';
import { openKindSheet } from './sheet';
import { askedWords, confidenceWords, KIND_LABEL, kindPhrase, mayChangeKind, suggestionHead } from './words';

interface KindRow {
  key: HTMLElement;
  value: HTMLElement;
  /** The AI's reasons; hidden while there are none. */
  why: HTMLElement;
  refresh(): Promise<void>;
  /** Has the AI read the kind, and answers what to tell the person. */
  askAi(): Promise<string | null>;
}

interface KindActions {
  choose(): Promise<void>;
  /**
   * Skips the check in saveKind that refuses an unchanged kind, so that Confirm can send the kind
   * already shown.
   */
  save(kind: CompanyKind): Promise<void>;
}

/** The "Kind" line of a company card. */
export function kindRow(id: number, { onChanged }: { onChanged?: () => void } = {}): KindRow {
  const value = row({ wrap: true, class: 'ct-kind' });
  const why = stack({ gap: 1, class: 'k-muted' });
  why.hidden = true;
  let paints = 0;

  function paint(profile: AccountProfile | null): void {
    // Counting here too lets a save or an AI answer outrank a read still under way. The first
    // refresh takes turn 1; if a save paints before it ends, the counter is 2 and the older
    // profile is dropped.
    paints += 1;
    const allowed = mayChangeKind(profile) ? actions : null;
    fill(value, allowed ? editableValue(profile, allowed) : fixedValue(profile));
    fill(why, reasons(profile, allowed));
    why.hidden = !why.hasChildNodes();
  }

  async function refresh(): Promise<void> {
    paints += 1;
    const turn = paints;
    const profile = await readProfile(id);
    if (turn === paints) paint(profile);
  }

  async function askAi(): Promise<string | null> {
    const { profile, error } = await bridge.accountProfileSuggest(id);
    // Without a profile in the answer the line stays as it was drawn, and only the returned words
    // tell what happened.
    if (profile) paint(profile);
    return askedWords(profile, error);
  }

  const actions: KindActions = {
    async choose() {
      await openKindSheet(id, { onSaved: () => onChanged?.() });
      // Runs after a cancelled sheet too, since the sheet's answer is not looked at.
      await refresh();
    },
    async save(entityType) {
      try {
        paint(await bridge.accountProfileSet(id, { entityType }));
      } catch (error) {
        // The old value stays drawn, and onChanged is not called.
        return toastError(error, 'Could not set the kind');
      }
      toast(`Saved as ${kindPhrase(entityType)}`);
      onChanged?.();
    },
  };

  // Not awaited: the caller gets the elements at once, and they are filled when the read ends.
  void refresh();
  return { key: el('span', {}, 'Kind'), value, why, refresh, askAi };
}

function fixedValue(profile: AccountProfile | null): Content {
  const kind = profile?.entityType;
  const title = 'Read by Tolvik — an Owner or Manager confirms it.';
  return [
    kind ? KIND_LABEL[kind] : muted('Not set yet'),
    kind && profile.source === 'inferred' && chip(aiWords(profile) ?? 'from the name', 'warn', { title }),
    el(
      'span',
      { class: 'k-muted', title: profile?.changeBlocked ?? undefined },
      'Owners, Managers and Tolvik change it',
    ),
  ];
}

function editableValue(profile: AccountProfile | null, { choose, save }: KindActions): Content {
  const kind = profile?.entityType;
  if (!kind) return [chip('not set'), linkButton('Choose…', choose)];
  const label = el('span', { title: 'Click to change' }, KIND_LABEL[kind]);
  label.addEventListener('click', choose);
  return [
    label,
    sourceChip(profile),
    profile.source === 'inferred' && linkButton('Confirm', () => save(kind)),
    linkButton('Change', choose),
  ];
}

function sourceChip(profile: AccountProfile): HTMLElement {
  if (profile.source === 'set') return chip('chosen', 'ok', { title: 'Chosen by a person — nothing overwrites it.' });
  if (profile.source === 'network') {
    return chip('from the network service', 'neutral', { title: 'As the network service holds this company.' });
  }
  const byAi = aiWords(profile);
  return byAi
    ? chip(byAi, 'warn', { title: 'Read by Tolvik’s AI — confirm it, then it is yours.' })
    : chip('from the name', 'warn', { title: 'Read from the name only — confirm it, or ask Tolvik’s AI.' });
}

/** The chip's words when the kind is the AI's reading. */
function aiWords({ source, suggestion, entityType }: AccountProfile): string | null {
  // An inferred kind is put down to the AI only when its suggestion names the same kind; otherwise
  // the callers say 'from the name'.
  const isAi = source === 'inferred' && suggestion?.entityType === entityType;
  return isAi ? `Tolvik’s AI · ${confidenceWords(suggestion)}` : null;
}

function reasons(profile: AccountProfile | null, actions: KindActions | null): Content {
  if (!profile?.suggestion?.reasons.length) return null;
  const { suggestion, entityType } = profile;
  // An unset kind counts as agreeing, so it gets neither the percentage nor 'Use that'. A stored
  // 'vessel' with a suggested 'holding' disagrees: the percentage is shown, and the button too if
  // the person may change the kind.
  const agrees = !entityType || entityType === suggestion.entityType;
  const useIt = !agrees && actions && linkButton('Use that', () => actions.save(suggestion.entityType));
  return [row({ wrap: true }, strong(suggestionHead(suggestion, agrees)), useIt), bullets(suggestion.reasons)];
}
