/** Who may ask: the API token, its profiles, and Strong Customer Authentication. */
import { randomUUID, verify } from 'node:crypto';
import type { Context } from 'hono';
import { Profile } from './profile';
import { byId, type ProfileState, refuse, type Token } from './records';

export interface WiseState {
  profiles: ProfileState[];
  tokens: Map<string, Token>;
}

export class Access {
  readonly #state: WiseState;

  constructor(state: WiseState) {
    this.#state = state;
  }

  token(c: Context): Token {
    const [, secret = ''] = /^Bearer (.+)$/.exec(c.req.header('Authorization') ?? '') ?? [];
    return this.#state.tokens.get(secret) ?? refuse(401, 'invalid_token', 'Invalid token');
  }

  profiles(c: Context): ProfileState[] {
    return this.token(c).profileIds.map((id) => byId(this.#state.profiles, id));
  }

  /** The profile in the path, unless another id is given. */
  profile(c: Context, id: unknown = c.req.param('profile')): Profile {
    return new Profile(byId(this.profiles(c), id));
  }

  /** Challenges a request that does not carry a signed one-time token. */
  requireSca(c: Context): void {
    const { challenges, publicKeyPem } = this.token(c);
    const answered = c.req.header('x-2fa-approval') ?? '';
    const signature = Buffer.from(c.req.header('X-Signature') ?? '', 'base64');
    const wasAsked = challenges.delete(answered);
    if (wasAsked && publicKeyPem && verify('sha256', Buffer.from(answered), publicKeyPem, signature)) return;
    const challenge = randomUUID();
    challenges.add(challenge);
    refuse(403, 'FORBIDDEN', 'Strong Customer Authentication is needed.', { 'x-2fa-approval': challenge });
  }
}
