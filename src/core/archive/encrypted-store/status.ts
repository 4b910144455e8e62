/** The publish settings as a page sees and changes them. No secret leaves here. */
import { assertLegacyKeys } from '#core/identity/one-sign-in';
import {
  chosenEndpoint,
  dec,
  enc,
  isRemote,
  readConfig,
  resolveEndpoint,
  storeToken,
  writeConfig,
} from '#core/network/passphrases';
import { isPresent } from '#shared/values';
import { forgetPublishedDocuments, type LastPublish, lastPublishes } from '../owner-view/publish/state';
import type { EndpointPatch } from '../statements/config';

export interface PublishStatus {
  endpoint: string;
  configuredEndpoint: string;
  isHttp: boolean;
  hasToken: boolean;
  /** By managed-client id, as is `lastByClient`. */
  hasPassphrase: Record<string, boolean>;
  lastByClient: Record<string, LastPublish>;
}

/**
 * Each slot is decrypted to see whether it holds anything, so an id whose slot comes out empty is
 * listed with false.
 */
export function getLanternwickPublishStatus(): PublishStatus {
  const config = readConfig();
  const endpoint = resolveEndpoint(config.endpoint);
  return {
    endpoint,
    configuredEndpoint: chosenEndpoint(config.endpoint),
    isHttp: isRemote(endpoint),
    hasToken: storeToken(config) !== '',
    hasPassphrase: Object.fromEntries(Object.entries(config.passphrases).map(([id, slot]) => [id, dec(slot) !== ''])),
    lastByClient: lastPublishes(),
  };
}

/** An empty token clears the stored one. */
export function setLanternwickPublishConfig({ endpoint, token }: EndpointPatch): PublishStatus {
  const config = readConfig();
  // Both checks come before the first change, so a patch that is refused for its token leaves the
  // address as it was too. Blank values pass, as clearing needs no older keys.
  if (endpoint?.trim()) assertLegacyKeys('publish address');
  if (token) assertLegacyKeys('publish token');
  if (isPresent(token)) {
    config.token = token && enc(token).d;
    config.enc = token !== '';
  }
  // Sending the same address again, even with spaces around it, forgets nothing. After a move to a
  // new one, the record of what was published no longer fits, since it speaks of the former store.
  if (isPresent(endpoint) && endpoint.trim() !== config.endpoint) {
    config.endpoint = endpoint.trim();
    forgetPublishedDocuments();
  }
  writeConfig(config);
  return getLanternwickPublishStatus();
}
