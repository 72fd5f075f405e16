const UNLIMITED = "{ per_second: 100000, burst_count: 100000 }";

/**
 * How much a homeserver lets its people do in a time: `"None"` sets no limits, so that bulk set-up doesn't slow to a crawl;
 * `"Own"` leaves what Synapse itself brings, as most homeservers do. Only new accounts are always unlimited.
 */
export type HomeserverLimits = "None" | "Own";

const NO_LIMITS = `room_list_publication_rules: [{ action: allow }]
rc_message: ${UNLIMITED}
rc_login: { address: ${UNLIMITED}, account: ${UNLIMITED}, failed_attempts: ${UNLIMITED} }
rc_admin_redaction: ${UNLIMITED}
rc_joins: { local: ${UNLIMITED}, remote: ${UNLIMITED} }
rc_joins_per_room: ${UNLIMITED}
rc_invites: { per_room: ${UNLIMITED}, per_user: ${UNLIMITED}, per_issuer: ${UNLIMITED} }
rc_room_creation: ${UNLIMITED}
rc_3pid_validation: ${UNLIMITED}
rc_media_create: ${UNLIMITED}
rc_third_party_invite: ${UNLIMITED}
rc_key_requests: ${UNLIMITED}
rc_presence: { per_user: ${UNLIMITED} }
rc_delayed_event_mgmt: ${UNLIMITED}
rc_reports: ${UNLIMITED}
rc_user_directory: ${UNLIMITED}
`;

/**
 * The server's own settings. Its first upkeep goes without pauses: with them the directory of people would be empty for a
 * moment some ten seconds after the start, while a test looks for somebody.
 */
export function configuration(folder: string, port: number, limits: HomeserverLimits): string {
  return `server_name: talvero.test
public_baseurl: http://127.0.0.1:${port}/
pid_file: ${folder}/homeserver.pid
listeners:
  - { port: ${port}, type: http, tls: false, bind_addresses: ["127.0.0.1"], resources: [{ names: [client], compress: false }] }
database: { name: sqlite3, args: { database: "${folder}/homeserver.db" } }
log_config: ${folder}/log.yaml
media_store_path: ${folder}/media
signing_key_path: ${folder}/signing.key
registration_shared_secret: tests
macaroon_secret_key: tests
form_secret: tests
report_stats: false
enable_registration: true
enable_registration_without_verification: true
trusted_key_servers: []
federation_domain_whitelist: []
max_upload_size: 50M
url_preview_enabled: false
user_directory: { enabled: true, search_all_users: true }
presence: { enabled: true }
background_updates: { sleep_enabled: false }
allow_public_rooms_without_auth: true
app_service_config_files: ["${folder}/chronicle.yaml"]
rc_registration: ${UNLIMITED}
rc_registration_token_validity: ${UNLIMITED}
${limits === "None" ? NO_LIMITS : ""}`;
}

/** Lets tests say things at a time in the past, as accounts whose names begin with "elder". */
export const CHRONICLE = `id: chronicle
url: null
as_token: chronicle
hs_token: chronicle
sender_localpart: chronicle
rate_limited: false
namespaces: { users: [{ exclusive: false, regex: "@elder-.*" }], rooms: [], aliases: [] }
`;

export const LOG_CONFIGURATION = `version: 1
formatters: { plain: { format: "%(asctime)s %(levelname)s %(name)s %(message)s" } }
handlers: { console: { class: logging.StreamHandler, formatter: plain } }
root: { level: WARNING, handlers: [console] }
disable_existing_loggers: false
`;
