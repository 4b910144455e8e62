/** The EU's register of VAT numbers: the plain look-up, and the check that names who asks. */
import { type Context, Hono } from 'hono';
import { VIES_URL } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { record, text } from '#shared/values';
import type { StandInContext } from './frame/stand-in';
import { BUYERS, type Party, SUPPLIERS } from './model/samples/parties';

interface Registration {
  name: string;
  address: string;
}

/** Greece is known only as EL. */
const MEMBER_STATES = 'AT BE BG CY CZ DE DK EE EL ES FI FR HR HU IE IT LT LU LV MT NL PL PT RO SE SI SK XI'.split(' ');
/** These confirm a number, but tell neither name nor address. */
const SILENT_STATES = ['DE', 'ES'];
/**
 * Stands in for both fields when a number is not registered and when its state keeps the details
 * to itself.
 */
const UNDISCLOSED: Registration = { name: '---', address: '---' };

/**
 * The country code is GR while the VAT number starts with EL. A look-up must ask for EL and
 * 801234561; asking for GR is answered with INVALID_INPUT.
 */
export const GREEK_SUPPLIER = {
  name: 'Aigaio Marine Services IKE',
  address: 'Akti Moutsopoulou 40, 18536 Piraeus, Greece',
  countryCode: 'GR',
  vatId: 'EL801234561',
} satisfies Party;

/** As registers write: in capitals, the address on several lines and without its country. */
function registrationOf({ name, address }: Party): Registration {
  // The last part is taken for the country and dropped: the Greek supplier's address becomes AKTI
  // MOUTSOPOULOU 40 and 18536 PIRAEUS on two lines. An address without a comma is kept whole.
  const lines = text(address).split(', ');
  return {
    name: name.toUpperCase(),
    address: (lines.length > 1 ? lines.slice(0, -1) : lines).join('\n').toUpperCase(),
  };
}

export function viesStandIn(context: StandInContext) {
  const state = context.keep('vies', () => {
    const parties = [...Object.values(SUPPLIERS), ...Object.values(BUYERS), GREEK_SUPPLIER];
    // Keys are full VAT numbers with their country prefix. If two parties share one, the later in
    // the list wins.
    const register = new Map(parties.map((party) => [party.vatId, registrationOf(party)]));
    return { register, isDown: false, consultations: 0 };
  });

  function errorFor(country: string, number: string): string | null {
    // The form of the input is checked before the outage, so a malformed number gets INVALID_INPUT
    // even while the service is down. The number comes without its prefix, in 2 to 12 characters,
    // with no spaces or small letters.
    if (!MEMBER_STATES.includes(country) || !/^[0-9A-Z+*]{2,12}$/.test(number)) return 'INVALID_INPUT';
    return state.isDown ? 'MS_UNAVAILABLE' : null;
  }

  function entryOf(country: string, number: string) {
    const found = state.register.get(country + number);
    // A registered German or Spanish number is valid and still shows dashes, so dashes alone do
    // not mean that a number is unknown.
    return { valid: found !== undefined, ...(found && !SILENT_STATES.includes(country) ? found : UNDISCLOSED) };
  }

  function lookUp(c: Context) {
    const { country = '', number = '' } = c.req.param();
    const error = errorFor(country, number);
    // Errors are answered with status 200, so a caller must read `userError` to notice them.
    if (error) return c.json({ isValid: false, userError: error, ...UNDISCLOSED });
    const { valid, ...registration } = entryOf(country, number);
    return c.json({ isValid: valid, userError: valid ? 'VALID' : 'INVALID', requestDate: nowIso(), ...registration });
  }

  async function check(c: Context) {
    const body = record(await c.req.json());
    const [countryCode, vatNumber] = [text(body.countryCode), text(body.vatNumber)];
    // The requester's two halves are joined into one register key. Either half alone already
    // counts as naming a requester, who must then be registered.
    const requester = text(body.requesterMemberStateCode) + text(body.requesterNumber);
    const isStranger = requester !== '' && !state.register.has(requester);
    const error = errorFor(countryCode, vatNumber) ?? (isStranger ? 'INVALID_REQUESTER_INFO' : null);
    if (error) return c.json({ actionSucceed: false, errorWrappers: [{ error }] });
    // Counted only after the errors are ruled out, so a refused check uses up no number. The third
    // check with a requester gets WAPI000000000003, even if the number it asks about is invalid.
    // Without a requester the identifier is empty.
    if (requester) state.consultations += 1;
    const requestIdentifier = requester ? `WAPI${String(state.consultations).padStart(12, '0')}` : '';
    const entry = entryOf(countryCode, vatNumber);
    return c.json({ countryCode, vatNumber, requestDate: nowIso(), requestIdentifier, ...entry });
  }

  const routes = new Hono()
    .get('/taxation_customs/vies/rest-api/ms/:country/vat/:number', lookUp)
    .post('/taxation_customs/vies/rest-api/check-vat-number', check);

  const handle = {
    /** The sample suppliers and buyers are registered from the start. */
    register(party: Party & { vatId: string }): void {
      state.register.set(party.vatId, registrationOf(party));
    },
    // The number then looks up as invalid, and a check that names it as requester is refused.
    strikeOff(vatId: string): void {
      state.register.delete(vatId);
    },
    /** While it lasts, every member state's service is unavailable. */
    setOutage(isDown: boolean): void {
      state.isDown = isDown;
    },
  };
  return { hosts: [new URL(VIES_URL).host], routes, handle };
}
