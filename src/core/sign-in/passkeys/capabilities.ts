/** What passkeys can do on this computer, for this person, now. */
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { nativePasskeys } from '#core/base/native-addon';
import { featuresHeard, hasFeature } from '#core/identity/features';
import { sessionView } from '#core/identity/passkeys/calls';
import { nativeReady } from '#core/identity/passkeys/sheet';

type Readiness = 'ready' | 'unavailable' | 'hidden';
type SignInWay = 'passkeys' | 'passkey_handoff';

export interface PasskeyCaps {
  platform: 'mac' | 'windows' | 'other';
  via: 'native' | 'handoff' | 'none';
  signIn: Readiness;
  stepUp: Readiness;
  /** With `web` a passkey is added on the service's page. */
  add: Readiness | 'web';
  manage: boolean;
  /** Why something is unavailable. */
  note: string | null;
  stepUpMethods: string[];
  admin: boolean;
}

/** The ways of signing in that the service has answered as not open. They stay hidden for this run. */
const refused = perRun(() => new Set<SignInWay>());

export function hideSignInWay(way: SignInWay): void {
  refused().add(way);
}

/** Nobody has heard the switches before the first sign-in, so until then a way is worth a try. */
function signInOffered(way: SignInWay): boolean {
  return !refused().has(way) && (hasFeature(way) || !featuresHeard());
}

/** An unpackaged run that was handed an add-on uses it as a Mac would, on any system. */
export function passkeyPlatform(): PasskeyCaps['platform'] {
  const { platform } = host().app;
  if (platform === 'darwin' || nativePasskeys()) return 'mac';
  return platform === 'win32' ? 'windows' : 'other';
}

type Ways = Pick<PasskeyCaps, 'via' | 'signIn' | 'stepUp' | 'add' | 'note'>;

function waysOnMac(stepsUp: boolean, manage: boolean): Ways {
  const { ready, note } = nativeReady();
  const bySheet = ready ? 'ready' : 'unavailable';
  const offered = signInOffered('passkeys');
  return {
    via: ready ? 'native' : 'none',
    signIn: offered ? bySheet : 'hidden',
    stepUp: stepsUp ? bySheet : 'hidden',
    add: manage ? bySheet : 'hidden',
    note: offered || stepsUp || manage ? note : null,
  };
}

function waysElsewhere(onWindows: boolean, stepsUp: boolean, manage: boolean): Ways {
  const handsOff = onWindows && hasFeature('passkey_handoff');
  const offered = onWindows && signInOffered('passkey_handoff');
  return {
    via: handsOff || offered ? 'handoff' : 'none',
    signIn: offered ? 'ready' : 'hidden',
    stepUp: stepsUp && handsOff ? 'ready' : 'hidden',
    add: manage ? 'web' : 'hidden',
    note: null,
  };
}

export function passkeyCaps(): PasskeyCaps {
  const platform = passkeyPlatform();
  const { active, godmode, stepUpMethods } = sessionView();
  const stepsUp = stepUpMethods.includes('passkey');
  const manage = active && (hasFeature('passkeys') || stepsUp);
  const ways = platform === 'mac' ? waysOnMac(stepsUp, manage) : waysElsewhere(platform === 'windows', stepsUp, manage);
  return { platform, ...ways, manage, stepUpMethods, admin: godmode };
}
