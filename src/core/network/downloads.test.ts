/*
 * Checks which addresses count as the service's own and which query strings yield a document's id.
 */
import { expect, test } from 'vitest';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { startOfflineCore } from '#testing/core';
import { capabilityIdOf, isNetworkHost } from './downloads';

test('documents are fetched only from the service, over https', async () => {
  await startOfflineCore();
  const own = [`https://${NETWORK_DOMAIN}/d`, `https://docs.${NETWORK_DOMAIN}/d`];
  const foreign = [`http://${NETWORK_DOMAIN}/d`, `https://not${NETWORK_DOMAIN}/d`, 'nonsense'];
  expect([...own, ...foreign].filter(isNetworkHost)).toEqual(own);
});

test('a capability id is a whole parameter of 8 to 64 characters', () => {
  // In turn: nine characters ended by "#", seven characters, 65 characters, a ";" that ends no
  // parameter, and an "id" without "?" or "&" right before it.
  const queries = ['?id=abcd_12-3#p', '?id=abcdefg', `?id=${'a'.repeat(65)}`, '?id=abcdefgh;', '?uid=abcdefgh'];
  expect(queries.map(capabilityIdOf)).toEqual(['abcd_12-3', null, null, null, null]);
});
