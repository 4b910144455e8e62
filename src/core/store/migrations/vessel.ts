/*
 * Creates the tables for a vessel's recorded positions, a summary row of her track, looked-up
 * place names and the results of reading papers. Positions and the track belong to a managed
 * client, while places are keyed by cell alone and so are shared by all clients.
 */
import type { Connection } from '../db';

/** The vessel's AIS track, place names per grid cell, and the papers already read for her particulars. */
export function migrateVesselTables(connection: Connection): void {
  // A position is unique by client, mmsi and ts, so a second report for the same moment conflicts
  // instead of doubling the track. The extra index leaves mmsi out, because the primary key has it
  // before ts and cannot serve a time range for the client alone. vessel_track holds one row for
  // each client, and vessel_paper_reads one result for each file_hash, whichever client it came
  // from.
  connection.exec(`
    CREATE TABLE IF NOT EXISTS vessel_positions (
      managed_client_id INTEGER NOT NULL,
      mmsi TEXT NOT NULL,
      ts TEXT NOT NULL,
      lat REAL NOT NULL,
      lon REAL NOT NULL,
      sog REAL,
      cog REAL,
      nav_status INTEGER,
      source TEXT NOT NULL DEFAULT 'ais',
      PRIMARY KEY (managed_client_id, mmsi, ts)
    );
    CREATE INDEX IF NOT EXISTS idx_vessel_positions_ts ON vessel_positions (managed_client_id, ts);

    CREATE TABLE IF NOT EXISTS vessel_track (
      managed_client_id INTEGER PRIMARY KEY,
      mmsi TEXT,
      recording_since TEXT,
      latest_json TEXT,
      covered_from TEXT,
      covered_to TEXT,
      fetched_at TEXT,
      note TEXT
    );

    CREATE TABLE IF NOT EXISTS vessel_places (
      cell TEXT PRIMARY KEY,
      name TEXT,
      country TEXT,
      lat REAL,
      lon REAL,
      looked_at TEXT NOT NULL
    );

    CREATE TABLE IF NOT EXISTS vessel_paper_reads (
      file_hash TEXT PRIMARY KEY,
      managed_client_id INTEGER,
      result TEXT,
      read_at TEXT NOT NULL
    );
  `);
}
