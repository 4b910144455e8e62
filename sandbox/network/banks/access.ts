/** A person's phone asks for a bank connection's access. The service carries the sealed answer and cannot read it. */
import { randomBytes } from 'node:crypto';
import { MINUTE_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import type { Network, PersonCall } from '../network';
import { refuse, requiredText } from '../refusals';

const ASK_LIFE_MS = 10 * MINUTE_MS;
/**
 * These names may not appear at the top level of an answer, whatever value they carry.
 */
const SECRET_FIELDS = ['private_key_pem', 'refresh_token', 'api_token', 'sca_private_key_pem'];

interface NewAsk {
  person_uid: string;
  company_uid: string;
  connection_uid: string;
  kind: 'revolut' | 'wise';
  /** The phone's X25519 public key, in base64url. */
  seal_pubkey: string;
}

interface Ask extends NewAsk {
  grant_id: string;
  state: 'requested' | 'sealed' | 'cancelled';
  to: { label: string; app: string; this_device: boolean };
  requested_at: string;
  expires_at: string;
  /** What the Mac posted. */
  grant?: JsonRecord;
}

export function bankAccessRoutes(network: Network) {
  const asks = network.keep('network.bankAccess', () => new Map<string, Ask>());
  network.features.add('bank_access_share');

  // Expiry is worked out at each look and is never written to the state: an ask made at 10:00 is
  // open until just before 10:10, and closed from then on though it still says 'requested'.
  const isOpen = ({ state, expires_at }: Ask) => state === 'requested' && Date.parse(expires_at) > network.now();

  // The owner is checked first, so another person's ask answers 403 even when it has expired. An
  // unknown id and a closed ask both end in 410, because the phone can do nothing more with
  // either.
  function openAsk({ person }: PersonCall, grantId: string): Ask {
    const ask = asks.get(grantId);
    if (ask && ask.person_uid !== person.uid) refuse(403, 2683, 'That request is another person’s.');
    return ask && isOpen(ask) ? ask : refuse(410, 2692, 'The request expired or was answered.');
  }

  network.personRoute('GET', 'bank-access', ({ person }) => {
    if (!network.features.has('bank_access_share')) refuse(403, 2689, 'Sharing is not on.');
    return { requests: [...asks.values()].filter((ask) => ask.person_uid === person.uid && isOpen(ask)) };
  });

  network.personRoute('POST', 'bank-access/grant', (call) => {
    const { body } = call;
    // The ask has to be found first: the request names no company, and only the ask tells in which
    // one the person needs 'bank.hold'.
    const ask = openAsk(call, requiredText(body, 'grant_id'));
    network.inCompany(call, ask.company_uid, 'bank.hold');
    requiredText(body, 'sealed');
    if (!/^[0-9a-f]{64}$/.test(requiredText(body, 'fingerprint'))) refuse(422, null, 'The fingerprint is not valid.');
    // Tests for the presence of the name, so a field sent as null or as an empty text is refused
    // as well.
    if (SECRET_FIELDS.some((name) => name in body)) refuse(422, 2691, 'A secret was sent unsealed.');
    // Nothing is written until every check has passed, so a refused answer leaves the ask open for
    // another try. From here on a second answer gets 410.
    ask.state = 'sealed';
    ask.grant = body;
    return {};
  });

  network.personRoute('DELETE', 'bank-access/:id', (call) => {
    openAsk(call, call.param('id')).state = 'cancelled';
    return {};
  });

  /** Plays the phone. The answered record is live. */
  function ask(given: NewAsk): Ask {
    const added: Ask = {
      ...given,
      grant_id: randomBytes(16).toString('hex'),
      state: 'requested',
      to: { label: 'iPhone', app: 'thistlecomb-ios', this_device: false },
      requested_at: network.nowIso(),
      expires_at: new Date(network.now() + ASK_LIFE_MS).toISOString(),
    };
    // The map holds the very object that is returned, so whoever called sees its state and grant
    // change when the phone answers.
    asks.set(added.grant_id, added);
    return added;
  }

  return { ask };
}
