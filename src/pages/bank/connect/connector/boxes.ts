/*
 * Builds the pieces that the connector sheet places in its body: the beta note, the status line,
 * the relay address and the choice of profile. They keep no state, so the sheet can build them
 * afresh from its latest status whenever it repaints. A click on a profile goes back to the sheet
 * through the callback in ProfileChoice, and the sheet decides whether it is allowed. Copying the
 * address is the one action that is handled here.
 */
import type { OfferedProfile } from '#core/bank/operations/profiles';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { mono, muted, strong, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { RELAY_WHERE, type ShownStatus } from './model';

export function betaNote(): HTMLElement {
  return muted(
    chip('Beta', 'accent'),
    ' This connector is new. Cross-check balances and statements against the bank’s own app before relying on them.',
  );
}

/**
 * `setUpBy` and `detail` may be null, and the line then consists of the connection chip alone.
 */
export function statusLine({ connected, detail }: ShownStatus, setUpBy: string | null): HTMLElement {
  return row(
    { wrap: true },
    connected ? chip('connected', 'ok', { dot: true }) : chip('not connected', 'warn', { dot: true }),
    setUpBy && chip(setUpBy, 'ok'),
    detail && muted(detail),
  );
}

export function relayBox(address: string): HTMLElement {
  // A copy that the browser refuses ends quietly: the second handler keeps the rejection from
  // going unhandled, and no toast claims success.
  const copy = () =>
    navigator.clipboard.writeText(address).then(
      () => toast('Address copied'),
      () => undefined,
    );
  return banner({
    text: stack(
      { gap: 1 },
      el('div', {}, "Revolut connects through Tolvik's fixed address ", mono(address)),
      muted(RELAY_WHERE),
    ),
    actions: button('Copy', { onClick: copy }),
  });
}

/**
 * What the sheet knows at the time of painting. `isRequired` means that the connection waits for a
 * choice, `isBusy` that an operation is running.
 */
interface ProfileChoice {
  isRequired: boolean;
  isBusy: boolean;
  onUse: (profile: OfferedProfile) => unknown;
}

export function profilesBox(profiles: readonly OfferedProfile[], choice: ProfileChoice): Content {
  // A single profile is no choice, so nothing is shown. If the connection waits for a choice, even
  // one profile is listed, since otherwise the person could not pick it.
  if (profiles.length < 2 && !choice.isRequired) return null;
  const [heading, hint] = choice.isRequired
    ? [
        'Which company is this account?',
        'This connection can act for more than one company. Pick the one this account is — nothing is fetched until you do.',
      ]
    : [
        'Company on this credential',
        'This connection can act for several profiles. The account shows the one selected here.',
      ];
  return stack({ gap: 1 }, strong(heading), muted(hint), list(profiles.map((profile) => profileRow(profile, choice))));
}

function profileRow(profile: OfferedProfile, { isRequired, isBusy, onUse }: ProfileChoice): HTMLElement {
  const { name, kind, registrationNumber, current } = profile;
  const use = isRequired ? 'Use this company' : 'Use this';
  // The profile in use has a disabled button. While the sheet is busy the others are disabled too,
  // so a second switch cannot start from here.
  return listRow({
    title: row({}, truncated(name), chip(kind)),
    subtitle: registrationNumber && `reg ${registrationNumber}`,
    end: button(current ? 'In use' : use, {
      kind: isRequired && !current ? 'primary' : undefined,
      disabled: current || isBusy,
      // The whole profile is handed back, because the sheet also needs its name and its refusal.
      onClick: () => onUse(profile),
    }),
  });
}
