/**
 * Every address outside this machine. A deployment sets its own three domains here; the sandbox
 * answers for whatever they are.
 */

/** The maker's bank portal and public site. */
export const MAKER_DOMAIN = 'tolvik.example';
/** The maker's network service. Also the relying party of passkeys. */
export const NETWORK_DOMAIN = 'online.tolvik.example';
/** The partner bank. */
export const PARTNER_DOMAIN = 'corvane.example';

/** The network service as people know it, in every sentence that names it. */
export const SERVICE_NAME = 'Tolvik Online';

export const NETWORK_URL = `https://${NETWORK_DOMAIN}`;
export const NETWORK_API_PATH = '/hullgate/public/api/v1';
export const NETWORK_API_URL = `${NETWORK_URL}${NETWORK_API_PATH}`;
/** Every link that the service hands over for a sign-in must begin with this. */
export const SITE = `${NETWORK_URL}/`;
export const SIGNIN_METHODS_PAGE = `${SITE}hullgate/public/account/settings/sign-in-methods`;
/** Where passkeys are added from systems other than macOS. */
export const WEB_SECURITY_URL = `${SITE}hullgate/public/account/settings/security-settings`;
export const FORGOT_URL = `${SITE}hullgate/public/forgot-password`;
export const LOST_ACCESS_URL = `${SITE}hullgate/public/lost-access`;
export const PASSWORD_PAGE_URL = `${SITE}hullgate/public/account/settings/password`;
export const PRIVACY_URL = `${SITE}legal/privacy/`;
export const OPEN_ACCOUNT_URL = `${SITE}open-an-account/`;
/** Serves hosted documents to whoever holds their link. */
export const DOCUMENT_SERVE_URL = `${NETWORK_URL}/documents`;
/** Keeps the envelopes that the older keys publish. */
export const ENCRYPTED_STORE_URL = `${NETWORK_URL}/enc-sync`;

export const MAKER_PORTAL_HOST = `portal.${MAKER_DOMAIN}`;
export const MAKER_PORTAL_URL = `https://${MAKER_PORTAL_HOST}`;
export const PARTNER_PORTAL_HOST = `portal.${PARTNER_DOMAIN}`;
export const PARTNER_PORTAL_URL = `https://${PARTNER_PORTAL_HOST}`;

export const MAKER_SITE_URL = `https://www.${MAKER_DOMAIN}`;
export const DOWNLOADS_URL = `https://downloads.${MAKER_DOMAIN}`;
export const WHATS_NEW_URL = `${MAKER_SITE_URL}/whats-new`;
export const STATEMENT_VERIFY_URL = `${MAKER_SITE_URL}/statement-verify`;
export const RELAY_HOST = `relay.${MAKER_DOMAIN}`;
/** The relay's public address, until the network service names it. */
export const RELAY_IPV4 = '203.0.113.10';
export const RELAY_USER_AGENT = 'Tolvik/1.0';
/** For a record that needs an e-mail address and has none. No mail ever reaches it. */
export const PLACEHOLDER_MAIL_DOMAIN = 'tolvik.invalid';

export const SUPPORT_EMAIL = `support@${MAKER_DOMAIN}`;
export const INFO_EMAIL = `info@${MAKER_DOMAIN}`;

/** The maker's domain read backwards, which begins bundle identifiers and keychain tags. */
export const REVERSE_DOMAIN = MAKER_DOMAIN.split('.').reverse().join('.');

/** The provider of identity and company checks. Only its pages load in the verification window. */
export const VERIFICATION_DOMAIN = 'didit.example';

export const AI_DOMAIN = 'anthropic.com';
export const AI_API_URL = `https://api.${AI_DOMAIN}`;

export const REVOLUT_HOSTS = [
  'revolut.com',
  'business.revolut.com',
  'sandbox-business.revolut.com',
  'developer.revolut.com',
] as const;
export const REVOLUT_ADDRESSES = {
  production: { api: 'https://b2b.revolut.com/api/1.0', consent: 'https://business.revolut.com/app-confirm' },
  sandbox: {
    api: 'https://sandbox-b2b.revolut.com/api/1.0',
    consent: 'https://sandbox-business.revolut.com/app-confirm',
  },
} as const;
/** Whom a client assertion is addressed to. */
export const REVOLUT_AUDIENCE = 'https://revolut.com';
export const REVOLUT_SETTINGS_URL = 'https://business.revolut.com/settings/apis?tab=business-api';
/** Nothing is served there: the consent window catches the redirect before it loads. */
export const REVOLUT_REDIRECT_URI = `${NETWORK_URL}/revolut-consent`;

export const WISE_HOSTS = ['wise.com', 'api.wise-sandbox.com', 'docs.wise.com'] as const;
export const WISE_API_URLS = {
  production: 'https://api.wise.com',
  sandbox: 'https://api.wise-sandbox.com',
} as const;

export const VIES_URL = 'https://ec.europa.eu';
export const GEOCODER_URL = 'https://nominatim.openstreetmap.org';
/** Both services ask an application to name itself and someone to write to. */
export const LOOKUP_USER_AGENT = `Tolvik/1.0 (${SUPPORT_EMAIL})`;

export const MAP_URL = 'https://tiles.openfreemap.org';
export const MAP_STYLES = { day: `${MAP_URL}/styles/positron`, night: `${MAP_URL}/styles/dark` } as const;
export const SEAMARKS_URL = 'https://tiles.openseamap.org';
/** From where the network service takes the positions of vessels. */
export const AIS_PROVIDER = 'aisstream.io';

/** Has a public page for every vessel with AIS. */
export const MARINE_TRAFFIC_URL = 'https://www.marinetraffic.com';
/** Shows a counterparty's place in the system's map. */
export const MAPS_URL = 'https://maps.apple.com/';
