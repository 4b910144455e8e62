/** Sign-ins and step-ups that are finished elsewhere: by QR code on the phone, or on a page in the browser. */
import { NETWORK_URL } from '#shared/addresses';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { escapeHtml } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { randomToken } from '../crypto';
import type { Call, Network, PersonCall } from '../network';
import { refuse } from '../refusals';
import { type DeviceClaim, readDeviceClaim, requireDeviceProof } from './devices';
import { passThroughAnswer } from './session';

const QR_LIFE_MS = 2 * MINUTE_MS;
const BROWSER_LIFE_MS = 5 * MINUTE_MS;
const PAGE_PATH = '/handoff';

interface Handoff {
  claim: DeviceClaim;
  expiresAt: number;
  /**
   * Starts as `waiting`; a scan makes it `confirming`, which may also be skipped. The other side's
   * choice makes it `allowed` or `refused`, and the app's poll turns `allowed` into `used`.
   */
  status: 'waiting' | 'confirming' | 'allowed' | 'refused' | 'used';
  /**
   * Set together with `allowed`, and null until then; the poll tells by it whether someone has
   * answered.
   */
  personUid: string | null;
  /** For a step-up: the call that began it. */
  stepUp: PersonCall | null;
}

/** Plays the person at the phone or in the browser. `link` is what they scanned or opened; the latest unless given. */
interface OtherSide {
  scan(link?: string): void;
  allow(person: { uid: string }, link?: string): void;
  refuse(link?: string): void;
}

/**
 * "Deny" is a button without a name, so pressing it posts no `person`, which the page route takes
 * as a refusal.
 */
function choicePage(network: Network): string {
  const people = [...network.directory.people.values()].map(
    ({ uid, name }) => `<p><button name="person" value="${uid}">Allow as ${escapeHtml(name)}</button>`,
  );
  return `<form method="post">${people.join('')}<p><button>Deny</button></form>`;
}

function page(content: string): string {
  return `<!doctype html><title>Tolvik Online</title><body style="font:16px system-ui;margin:3em"><h1>Tolvik Online (sandbox)</h1>${content}`;
}

export function handoffRoutes(network: Network): OtherSide {
  // A Map keeps the order of insertion, which is how `openHandoff` finds the latest one. Used and
  // expired entries stay and are turned away by status and time.
  const handoffs = new Map<string, Handoff>();
  network.features.add('passkey_handoff');

  // The claim is read before `set` runs, so a malformed one is refused without leaving an entry.
  // `expires_in` is in seconds: 120 for a QR code, 300 for the browser.
  function begin({ body }: Call, lifeMs: number, stepUp: PersonCall | null = null) {
    const code = randomToken();
    const expiresAt = network.now() + lifeMs;
    handoffs.set(code, { claim: readDeviceClaim(body), expiresAt, status: 'waiting', personUid: null, stepUp });
    return { code, url: `${NETWORK_URL}${PAGE_PATH}/${code}`, expires_in: lifeMs / SECOND_MS };
  }

  // Once a choice is made the handoff is no longer open, so it cannot be changed by a second one.
  function isOpen(handoff: Handoff | undefined): handoff is Handoff {
    return isOneOf(handoff?.status, ['waiting', 'confirming']) && network.now() <= (handoff?.expiresAt ?? 0);
  }

  function openHandoff(link?: string): Handoff {
    // Takes the last segment, so both a full link ending in "/handoff/abc" and the bare code "abc"
    // find the entry "abc".
    const handoff = link ? handoffs.get(link.split('/').at(-1) ?? '') : [...handoffs.values()].at(-1);
    // A plain error, not an HTTP refusal, since tests call this directly; the page route checks
    // `isOpen` first.
    if (!isOpen(handoff)) throw new Error('No sign-in is waiting.');
    return handoff;
  }

  const otherSide: OtherSide = {
    scan: (link) => void Object.assign(openHandoff(link), { status: 'confirming' }),
    allow: ({ uid }, link) => void Object.assign(openHandoff(link), { status: 'allowed', personUid: uid }),
    refuse: (link) => void Object.assign(openHandoff(link), { status: 'refused' }),
  };

  network.openRoute('POST', 'thistlecomb/auth/qr', (call) => {
    const { url, ...made } = begin(call, QR_LIFE_MS);
    return { ...made, qr: url, poll_seconds: 2 };
  });

  network.openRoute('POST', 'thistlecomb/auth/handoff', (call) =>
    isOneOf(call.body.purpose, ['google', 'apple'])
      ? begin(call, BROWSER_LIFE_MS)
      : refuse(422, null, 'Unknown purpose.'),
  );

  network.openRoute('POST', 'thistlecomb/auth/passkey/handoff', (call) => {
    if (!isOneOf(call.body.purpose, ['sign_in', 'step_up'])) refuse(422, null, 'Unknown purpose.');
    // A step-up must itself be a signed request, in a signature that names no company. The call is
    // kept, because its device is the one that gets the second factor later.
    return begin(call, BROWSER_LIFE_MS, call.body.purpose === 'step_up' ? network.authenticate(call, [null]) : null);
  });

  network.openRoute('GET', 'thistlecomb/auth/passkey/handoff/:code', ({ param, headers }) => {
    const handoff = handoffs.get(param('code'));
    if (!handoff || handoff.status === 'used' || network.now() > handoff.expiresAt) {
      refuse(410, 2218, 'This code has expired or was already used.');
    }
    const { claim, status, personUid, stepUp } = handoff;
    // The code alone is not enough: the poll must name the key from the claim and carry its
    // signature over the code. Both checks come before the outcome is told.
    if (headers.get('X-Tolvik-Pubkey') !== claim.publicKey) refuse(403, 2219, 'It was started on another device.');
    requireDeviceProof(claim, param('code'), headers.get('X-Tolvik-Sig') ?? '');
    if (status === 'refused') refuse(403, 2217, 'It was refused.');
    // Covers `waiting` and `confirming`; 202 tells the app to go on polling.
    if (!personUid) return Response.json({ message: 'OK', data: { status } }, { status: 202 });

    // Set before the step-up's check of the person, so an approval by somebody else uses up the
    // code too.
    handoff.status = 'used';
    if (!stepUp) return network.devices.signIn(network.directory.person(personUid), claim).answer;
    if (stepUp.person.uid !== personUid) refuse(403, 2217, 'Somebody else allowed it.');
    // A step-up makes no new device or token; it marks the device that asked.
    stepUp.device.twoFactorAt = network.now();
    return passThroughAnswer(network, stepUp);
  });

  network.routes.on(['GET', 'POST'], `${PAGE_PATH}/:code`, async (context) => {
    const code = context.req.param('code');
    // Opening the page again after a choice also lands here, as the handoff is no longer open.
    if (!isOpen(handoffs.get(code))) return context.html(page('<p>This page has expired.'), 410);
    if (context.req.method === 'GET') return context.html(page(choicePage(network)));
    // A uid that is not in the directory counts as a refusal, just like "Deny".
    const person = network.directory.people.get(text((await context.req.parseBody()).person));
    if (person) otherSide.allow(person, code);
    else otherSide.refuse(code);
    return context.html(page('<p>You can close this page and go back to the app.'));
  });

  return otherSide;
}
