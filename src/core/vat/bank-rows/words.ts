/** The words in a bank row's text that tell what it is for. Banks write mostly in ASCII, and `\w` knows only that. */

/** Items are parted by commas; each is a regular expression in which `…` is the rest of a word and a blank any white space. */
function anyOf(items: string): string {
  const patterns = items
    .split(/,\s+/)
    .map((item) => item.replaceAll('…', String.raw`\w*`).replaceAll(' ', String.raw`\s+`));
  return `(?:${patterns.join('|')})`;
}

function words(items: string): RegExp {
  // Not `\b`, which would miss what ends in an accent, such as "OÜ".
  return new RegExp(String.raw`(?<!\w)${anyOf(items)}(?!\w)`, 'i');
}

export const VAT_WORD = words('vat, pdv, iva, tva, mwst, ust, btw, moms, alv, dph, dds, fpa, pvm, pvn, afa, áfa');

export const TAX_AUTHORITY = words(String.raw`porezn… uprav…, dr[žz]avn… prora[čc]un…, ministarstvo financija,
  agenzia (?:delle )?entrate, hmrc, hm revenue, commissioner for revenue, inland revenue, dgfip, tr[ée]sor public,
  service des imp[ôo]ts, imp[ôo]ts\.gouv, aeat, agencia tributaria, hacienda, finanzamt, bundeszentralamt f[üu]r steuern,
  belastingdienst, skatteverket, skattestyrelsen, verohallinto, skatteetaten, aade, tax office, tax authority,
  revenue service, tax (?:and|&) customs, fisco, national insurance, social security, hzzo, hzmo, inps, urssaf, enim,
  seguridad social, tgss, sozialversicherung, efka, jobsplus`);

/** The payment model of Croatian taxes. */
export const TAX_MODEL = /\bHR68\b/;

/** The Croatian state budget. */
export const TAX_ACCOUNTS: ReadonlySet<string> = new Set(['HR1210010051863000160']);

/** "HM Revenue & Customs" is a tax authority, and M/Y Carina a yacht. */
export const CUSTOMS = new RegExp(
  String.raw`\b${anyOf(String.raw`(?<![ms]/[yv] )carin, dogan, aduan, douane, zoll, import vat, import duty,
    customs (?:duty|duties|clearance|declaration|office|authority), (?<!(?:revenue|tax)\s(?:and|&)\s)customs\b`)}`,
  'i',
);

export const HARBOUR_MASTER =
  words(`lu[čc]k… kapetanij…, harbou?r master, capitaneria di porto, capitainerie, navigation permit,
  vinjet…, cruising tax, boravi[šs]n… pristojb…, tourist tax, taxe de s[ée]jour`);

export const LOAN =
  words(`loan, zajam…, zajm…, pozajmic…, kredit…, credit facility, prestito, finanziamento soci, pr[ée]stamo,
  darlehen, pr[êe]t, lening, laina, l[åa]n`);

export const SHAREHOLDER = words(
  'shareholder, dioni[čc]ar…, [čc]lan dru[šs]tva, socios?, gesellschafter, actionnaire, associ[ée]',
);

export const DIRECTOR = words('director, direktor…, amministratore, administrador, gesch[äa]ftsf[üu]hrer, g[ée]rant');

export const INTEREST = words('interest, kamat…, interessi, inter[ée]ses?, zinsen');

export const DIVIDEND =
  words(`dividend…, isplat… dobiti, udio u dobiti, distribution of profits?, gewinnaussch[üu]ttung,
  utili distribuiti`);

export const CAPITAL =
  words(`share capital, capital (?:increase|contribution|injection), temeljn… kapital…, uplat… kapital…,
  dokapitalizacij…, aumento di capitale, versamento in conto capitale, ampliaci[óo]n de capital, kapitalerh[öo]hung,
  stammeinlage, augmentation de capital, apport en capital`);

/** Croatian banks write "plaće" without its accent, but a French "place de port" is a berth. */
export const SALARY =
  words(String.raw`salary, salaries, wages?, payroll, crew pay, (?:net|final|leave|holiday|overtime) pay, payslip,
  pla[cćč]a, pla[ćč]e, isplat… place, (?<!la )place\W+(?:za|\d\d?\W(?:20)?\d\d), neto pla[ćc]…, zarada, stipendi…, busta paga,
  sal[áa]rio, n[óo]mina, sueldo, (?:monats)?gehalt(?:szahlung)?, lohn(?:zahlung)?, salaire, paie, salaris, l[öø]nn?,
  misthodosi…, misthos, μισθοδοσ, μισθ[όο]ς, maaş…`);

export const GROUP = /\b(?:intra|inter)[\s-]?(?:company|group)\b/i;

export const INVOICE_REF =
  /\b(?:inv[-\s]?[a-z]*\d{3,}\w*|(?:invoice\s*(?:n[or]\.?|#)?|ra[čc]un\w*\s*(?:br\.?)?|fattura\s*(?:n\.?)?|factur[ae]|rechnung)\s*[\w/-]*\d)/i;

export const APA = words('apa, advance provisioning, provisioning allowance');

const TOGETHER = String.raw`(?:[+&]|\b(?:and|plus|incl\w*|et|und)\b)`;

/** Says that more came than the advance, which is mostly the rest of the charter's fee. Many brokers are called "A & B". */
export const BESIDE_APA = new RegExp(
  String.raw`${TOGETHER}\W*${APA.source}|${APA.source}\W*${TOGETHER}|${words('instal…').source}|${VAT_WORD.source}`,
  'i',
);

export const DEPOSIT =
  words(`deposit(?:um)?, dep[óo]sito, kauc[ij]…, kauce, depozit…, caparra, cauzione, cau[çc][ãa]o, fianza, kaution…, caution,
  d[ée]p[ôo]t de garantie, waarborg…, eggyis…, vakuu(?:s|den)…, takuumaksu…, deposition(?:en)?, borgsom,
  u[žz]stat…`);

export const GRATUITY =
  words(`gratuity, gratuities, tips?, pourboires?, mancia, mance, propinas?, gorjetas?, trinkgeld…, fooi…, napojnic…, napiw…,
  drikkepeng…, dricks, bah[şs]i[şs], bak[šs]i[šs]`);

export const CLAIM =
  words(`insurance claim, claim settlement, indemni…, indennizz…, (?<!motore |lato )sinistr[eo], siniestro, od[šs]tet…,
  schadensersatz, schadenregulierung, schade-?uitkering, risarcimento`);

export const EXPENSE_CLAIM =
  words(String.raw`reimburs…, expenses? claim, (?:naknad…|povrat) tro[šs]kov…, putni nalog, rimborso spese,
  (?:reembolso|devolu\S+) (?:de )?(?:gastos|despesas), note de frais, remboursement (?:des? )?frais,
  spesenabrechnung, auslagen…, reisekosten…, terugbetaling (?:on)?kosten, zwrot koszt…, i[šs]laid\S+ gr[ąa][žz]in…,
  utl[äae]gg…, udl(?:æ|ae?)g…, kulukorvau…, k[öo]lts[ée]gt[ée]r[íi]t…`);

/** What the crew pay for themselves at first, such as the flight to the yacht. */
export const OUTLAY =
  words(`expenses?, flights?, travel…, fares?, tickets?, taxis?, uniforms?, visas?, medicals?, tro[šs]k…, putn…, avio…,
  spese, viaggi…, vol[oi], bigliett…, gastos, viajes?, vuelos?, billetes?, despesas, viage(?:m|ns), voos?, frais, voyages?,
  billets?, spesen, reise…, fl[üu]g…, onkosten, reis, vlucht…`);

export const REFUND =
  words(`refund…, povrat…, rimborso, reembolso, devolu…, (?:r(?:ü|ue?)ck)?erstattung, r(?:ü|ue?)ckzahlung,
  remboursement, palautu…, visszat[ée]r[íi]t…, terugbetal…, [åa]?terbetal…, tilba[gk]ebetal…, zwrot…, gr[ąa][žz]in(?!g)…, restitu…,
  epistrof…, επιστροφ…, chargeback, storno, (?<!free )cancell?(?:ed|ation)(?! (?:fee|charge|policy|insurance)),
  (?<!less )credit note`);

/** "doo" finds "d.o.o.", "d. o. o." and "doo". */
function dotted(letters: string): string {
  return [...letters].join(String.raw`(?:\.\s?)?`);
}

/** Marks a counterparty's name as that of a business. "Marina" is also a first name, and no marina is paid a salary. */
export const LEGAL_FORM =
  words(String.raw`${['doo', 'jdoo', 'dd', 'srl', 'spa', 'sa', 'bv', 'nv', 'sl', 'sro'].map(dotted).join(', ')},
  sp\.?\s?z\s?${dotted('oo')}, ltd, limited, llc, inc, corp, gmbh, ag, sarl, sas, oy, ab, a/?s, aps, plc, lda, kft, o[üu], uab,
  sia, eood, ood, company, yachts?, shipyard, services, group, holding, agency, bank`);

/** A name after a dash at the end of a narrative. */
export const NAMED = /\s[-–—]\s+([A-Za-zÀ-ÖØ-öø-ſ '’.]{3,60})$/;
