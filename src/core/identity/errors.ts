import { SERVICE_NAME } from '#shared/addresses';

/** The person lacks the ability for an act. The message is the refusal sentence. */
export class NotAllowed extends Error {
  override readonly name = 'NotAllowed';
}

/** A key or passphrase was given that signing in has replaced. */
export class NoLegacyKeys extends Error {
  override readonly name = 'NoLegacyKeys';

  constructor(what: string) {
    super(`Tolvik signs in with your ${SERVICE_NAME} account — there is no ${what} to set any more.`);
  }
}
