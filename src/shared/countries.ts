const ASSIGNED_CODES = `
  AD AE AF AG AI AL AM AO AQ AR AS AT AU AW AX AZ BA BB BD BE BF BG BH BI BJ BL BM BN BO BQ BR BS BT BV BW BY
  BZ CA CC CD CF CG CH CI CK CL CM CN CO CR CU CV CW CX CY CZ DE DJ DK DM DO DZ EC EE EG EH ER ES ET FI FJ FK
  FM FO FR GA GB GD GE GF GG GH GI GL GM GN GP GQ GR GS GT GU GW GY HK HM HN HR HT HU ID IE IL IM IN IO IQ IR
  IS IT JE JM JO JP KE KG KH KI KM KN KP KR KW KY KZ LA LB LC LI LK LR LS LT LU LV LY MA MC MD ME MF MG MH MK
  ML MM MN MO MP MQ MR MS MT MU MV MW MX MY MZ NA NC NE NF NG NI NL NO NP NR NU NZ OM PA PE PF PG PH PK PL PM
  PN PR PS PT PW PY QA RE RO RS RU RW SA SB SC SD SE SG SH SI SJ SK SL SM SN SO SR SS ST SV SX SY SZ TC TD TF
  TG TH TJ TK TL TM TN TO TR TT TV TW TZ UA UG UM US UY UZ VA VC VE VG VI VN VU WF WS YE YT ZA ZM ZW
`;

/** The officially assigned ISO 3166-1 alpha-2 country codes. */
export const ISO_A2: ReadonlySet<string> = new Set(ASSIGNED_CODES.trim().split(/\s+/));

const CODE_PAIRS = `
  AUT:AT BEL:BE BGR:BG HRV:HR CYP:CY CZE:CZ DNK:DK EST:EE FIN:FI FRA:FR DEU:DE GRC:GR HUN:HU IRL:IE ITA:IT
  LVA:LV LTU:LT LUX:LU MLT:MT NLD:NL POL:PL PRT:PT ROU:RO SVK:SK SVN:SI ESP:ES SWE:SE GBR:GB CHE:CH NOR:NO
  ISL:IS MCO:MC GIB:GI MNE:ME SRB:RS ALB:AL BIH:BA MKD:MK TUR:TR USA:US CAN:CA ARE:AE SAU:SA QAT:QA BHR:BH
  OMN:OM KWT:KW EGY:EG MAR:MA TUN:TN ISR:IL IND:IN SGP:SG HKG:HK JPN:JP AUS:AU NZL:NZ BRA:BR MEX:MX ZAF:ZA
  SYC:SC MDV:MV ATG:AG BHS:BS VGB:VG CYM:KY BMU:BM TCA:TC KNA:KN GEO:GE UKR:UA
`
  .trim()
  .split(/\s+/);

/** The three-letter codes that card narratives carry. Counterparty keys are derived through it, so it never changes. */
export const ALPHA_2_BY_ALPHA_3: ReadonlyMap<string, string> = new Map(
  CODE_PAIRS.map((pair) => [pair.slice(0, 3), pair.slice(4)]),
);

/** The two-letter code of a country that is written with two letters or three. */
export function countryCodeOf(written: string | null | undefined): string | null {
  const code = written?.trim().toUpperCase() ?? '';
  return ISO_A2.has(code) ? code : (ALPHA_2_BY_ALPHA_3.get(code) ?? null);
}

let names: Intl.DisplayNames | undefined;

/** The English name of a two-letter code. What is no code stays as it is. */
export function countryName(code: string): string {
  if (!/^[a-z]{2}$/i.test(code)) return code;
  names ??= new Intl.DisplayNames('en-GB', { type: 'region' });
  return names.of(code.toUpperCase()) ?? code;
}
