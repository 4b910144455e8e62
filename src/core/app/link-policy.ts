import { host } from '#core/base/host';
import { AI_DOMAIN, MAKER_DOMAIN, MARINE_TRAFFIC_URL, NETWORK_DOMAIN } from '#shared/addresses';
import { allBankHosts } from '#shared/bank-kinds';

function isTrustedHost(hostname: string): boolean {
  const trusted = [MAKER_DOMAIN, NETWORK_DOMAIN, AI_DOMAIN, new URL(MARINE_TRAFFIC_URL).host, ...allBankHosts()];
  return trusted.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`));
}

/** Whether a page may hand the address to the system: mail, or https to the maker, the model's vendor, MarineTraffic or a bank. */
export function isTrustedLink(url: string): boolean {
  const address = URL.parse(url);
  return address?.protocol === 'mailto:' || (address?.protocol === 'https:' && isTrustedHost(address.hostname));
}

/** Hands the address to the system's browser or mail program. Nobody is told when that fails. */
export function openOutside(url: string): void {
  host()
    .shell.openExternal(url)
    .catch(() => {});
}

/** By origin: any other file on the disk is as foreign as a web site, and must never get the bridge. */
function isOwnPage(url: string): boolean {
  return URL.parse(url)?.origin === host().windows.pageOrigin;
}

/** No page gets a new window, and the app's own pages stay among themselves. Other sites navigate freely. */
export function installLinkPolicy(): void {
  host().windows.setLinkPolicy({
    onNewWindow(url) {
      if (isTrustedLink(url)) openOutside(url);
    },
    allowNavigation: (from, to) => !isOwnPage(from) || isOwnPage(to),
  });
}
