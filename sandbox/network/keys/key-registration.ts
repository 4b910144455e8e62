import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';

/** Where a device with the older keys makes a company's key known. */
export function keyRegistrationRoutes(network: Network): void {
  network.openRoute('POST', 'quendrill/:uid/key', (call) => {
    const uid = call.param('uid').toLowerCase();
    if (!network.directory.companies.has(uid)) refuse(404, null, 'No such company.');
    requiredText(call.body, 'registered_by');
    return network.companyKeys.register(call, uid);
  });
}
