/** What the homes say when a Tolvik administrator's access has to be renewed. */
import type { StepUpStatus } from '#core/sign-in/step-up';
import { SERVICE_NAME } from '#shared/addresses';
import { plural } from '#shared/text';
import { clockOf } from './words';

/**
 * The bracket of names is for up to this many companies: 3 paused companies are named, while 4 are
 * only counted.
 */
const NAMED_COMPANIES = 3;

export interface StepUpNotice {
  kind: 'paused' | 'ending';
  title: string;
  sub: string;
  /** The words of its button. */
  action: string;
}

export function stepUpNotice(
  stepUp: Pick<StepUpStatus, 'relevant' | 'state' | 'companies' | 'names' | 'until'> | null,
  { passkey }: { passkey: boolean },
): StepUpNotice | null {
  // A null status ends here too, since the optional chain makes it count as not relevant. Past
  // this line any state other than "paused" is announced as an ending.
  if (!stepUp?.relevant || stepUp.state === 'ok') return null;
  const { state, companies, names, until } = stepUp;
  if (state === 'paused') {
    // The count and the names are separate fields, so an empty list drops the bracket instead of
    // printing an empty one.
    const which = names.length > 0 && companies <= NAMED_COMPANIES ? ` (${names.join(', ')})` : '';
    const means = passkey ? 'renewing with your passkey' : 'your authenticator code';
    const lasts = passkey ? 'It lasts' : 'The code lasts';
    return {
      kind: 'paused',
      title: `Sync is paused for ${plural(companies, 'company', 'companies')}${which} — your Tolvik admin access needs ${means}`,
      sub: `Files, documents and checks wait on ${SERVICE_NAME} until then; nothing is lost. ${lasts} 12 hours.`,
      action: passkey ? 'Renew' : 'Enter code',
    };
  }
  // An `until` that is missing or cannot be read gives null, and the title then says "soon" in
  // place of a time.
  const end = clockOf(until);
  return {
    kind: 'ending',
    title: `Tolvik admin access ends ${end ? `at ${end}` : 'soon'}`,
    sub: `Renew it with your ${passkey ? 'passkey' : 'authenticator code'} and sync carries on without a pause.`,
    action: 'Renew',
  };
}
