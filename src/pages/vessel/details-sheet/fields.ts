/** The facts that a person can type, as the sheet and the dashboard name them. */
import type { FactKey } from '#shared/vessel/facts';

/**
 * One row of the sheet. The label also stands in the errors for decimals and whole numbers, so it
 * must read well before a colon.
 */
export interface VesselField {
  /**
   * The same key reads the value and its source from the particulars and names it again when it is
   * sent, so it must be unique in GROUPS.
   */
  key: FactKey;
  label: string;
  /**
   * Picks the check and the on-screen keyboard. CHECKS must have an entry for each kind, while
   * KEYBOARDS may leave one out.
   */
  kind: 'text' | 'select' | 'imo' | 'mmsi' | 'decimal' | 'int' | 'year';
  /**
   * Shown in brackets after the label. The decimal check drops a typed m, GT or NT; another unit
   * typed after the number would be refused.
   */
  unit?: string;
  /**
   * The placeholder of a text input. A fact with options does not show it.
   */
  hint?: string;
  /**
   * These, and not the kind, turn the input into a list. The check does not compare a value with
   * them; it just cuts it to length.
   */
  options?: readonly string[];
  /** The prompt for a fact that is not known yet. */
  missing: string;
}

/**
 * A stored word that is not here still appears in the sheet, because the present value is added to
 * the choices. Taking a word out therefore does not blank the vessels that have it.
 */
const TYPES = [
  'Motor yacht',
  'Sailing yacht',
  'Motor catamaran',
  'Sailing catamaran',
  'Explorer yacht',
  'Support vessel',
  'Other',
];
const USES = ['Private', 'Commercial', 'Private & commercial'];

/**
 * The order counts: sections and fields are drawn in it, the first unlocked field gets the focus,
 * and the first wrong entry in it is the one reported.
 */
export const GROUPS: Record<string, readonly VesselField[]> = {
  Identity: [
    { key: 'name', label: 'Vessel name', kind: 'text', hint: 'M/Y Aurelia', missing: 'add the name' },
    { key: 'type', label: 'Type', kind: 'select', options: TYPES, missing: 'add the type' },
    { key: 'use', label: 'Use', kind: 'select', options: USES, missing: 'add the use' },
    { key: 'flag', label: 'Flag', kind: 'text', hint: 'Malta', missing: 'add the flag' },
    { key: 'port', label: 'Port of registry', kind: 'text', hint: 'Valletta', missing: 'add the port of registry' },
    { key: 'homePort', label: 'Home port', kind: 'text', hint: 'Antibes', missing: 'add the home port' },
    {
      key: 'owner',
      label: 'Owner of record',
      kind: 'text',
      hint: 'Aurelia Marine Ltd',
      missing: 'add the registered owner',
    },
    {
      key: 'commercial',
      label: 'Commercial use',
      kind: 'text',
      hint: 'Charter, up to 12 guests',
      missing: 'add the commercial licence',
    },
  ],
  'Registration & radio': [
    { key: 'imo', label: 'IMO number', kind: 'imo', hint: '7 digits', missing: 'add the IMO number' },
    { key: 'officialNo', label: 'Official number', kind: 'text', missing: 'add the official number' },
    { key: 'mmsi', label: 'MMSI', kind: 'mmsi', hint: '9 digits', missing: 'add the MMSI' },
    { key: 'callSign', label: 'Call sign', kind: 'text', missing: 'add the call sign' },
  ],
  Dimensions: [
    { key: 'loa', label: 'Length overall', kind: 'decimal', unit: 'm', hint: '52.6', missing: 'add the length' },
    { key: 'beam', label: 'Beam', kind: 'decimal', unit: 'm', hint: '9.4', missing: 'add the beam' },
    { key: 'draft', label: 'Draft', kind: 'decimal', unit: 'm', hint: '2.8', missing: 'add the draft' },
    { key: 'gt', label: 'Gross tonnage', kind: 'decimal', unit: 'GT', hint: '499', missing: 'add the gross tonnage' },
    { key: 'nt', label: 'Net tonnage', kind: 'decimal', unit: 'NT', hint: '149', missing: 'add the net tonnage' },
  ],
  'Build & class': [
    { key: 'yearBuilt', label: 'Year built', kind: 'year', hint: '2019', missing: 'add the build year' },
    { key: 'builder', label: 'Builder', kind: 'text', hint: 'Benetti', missing: 'add the builder' },
    { key: 'hullNo', label: 'Hull number', kind: 'text', missing: 'add the hull number' },
    { key: 'buildPlace', label: 'Built at', kind: 'text', hint: 'Viareggio', missing: 'add where she was built' },
    { key: 'class', label: 'Class society', kind: 'text', hint: "Lloyd's Register", missing: 'add the class society' },
    {
      key: 'classNotation',
      label: 'Class notation',
      kind: 'text',
      hint: '100A1 SSC Yacht',
      missing: 'add the class notation',
    },
  ],
  Accommodation: [
    { key: 'guests', label: 'Guests', kind: 'int', hint: '12', missing: 'add the guest count' },
    { key: 'cabins', label: 'Cabins', kind: 'int', hint: '6', missing: 'add the cabins' },
    { key: 'crew', label: 'Crew', kind: 'int', hint: '13', missing: 'add the crew berths' },
  ],
};

/**
 * flat keeps the very same field objects, and the sheet relies on that when it sorts its entries
 * back into their groups by identity.
 */
export const VESSEL_FIELDS = Object.values(GROUPS).flat();
