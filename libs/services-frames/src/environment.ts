/** What the main process tells a services host when it forks it. Everything else comes in frames. */
export interface ServicesHostEnvironment {
  readonly QIV_COMPILE_CACHE_DIR?: string;
  /** The folder of the log. Without it the host keeps none. */
  readonly QIV_DESKTOP_LOG_DIR?: string;
  /** Where the host keeps the locks of the project folders that it writes; it lies in none of them. */
  readonly QIV_AUTHORITY_DIR?: string;
  /** Where the programs of native kernels lie. */
  readonly QIV_NATIVE_STORE?: string;
  /** Where the maker's services are, if there are any. */
  readonly QIV_API_ORIGIN?: string;
}
