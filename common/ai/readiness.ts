/** Why a run cannot begin. The page words each, and offers what helps. */
export type PreflightCode =
  | 'api-key-locked'
  | 'llamacpp-path-unsupported'
  | 'llamacpp-not-provisioned'
  | 'llamacpp-model-missing'
  | 'llamacpp-port-occupied'
  | 'llamacpp-start-timeout'
  | 'llamacpp-model-load-failed'
  | 'pinned-not-provisioned'
  | 'pinned-provision-failed'
  | 'pinned-port-occupied'
  | 'model-missing'
  | 'model-blind'
  | 'not-installed'
  | 'foreign-owner'
  | 'start-timeout';

export interface PreflightResult {
  ok: boolean;
  /** Only when not `ok`. */
  code?: PreflightCode;
  /** Completes the code: a model, a process id, a path or a reason. */
  detail?: string;
}

export interface ServerStartResult {
  ready: boolean;
  /** This call, or the start that it joined, started a process. */
  spawnAttempted: boolean;
  /** Only llama.cpp says why. */
  failure?: { kind: 'spawn-failed'; stderr: string } | { kind: 'start-timeout' };
}

export interface OllamaSetupStatus {
  ollamaRunning: boolean;
  visionModelFound: boolean;
  extractModelFound: boolean;
  visionModel: string;
  /** Empty unless the extract step has an Ollama model of its own. */
  extractModel: string;
  ollamaUrl: string;
  /** Absent when the provider is not Ollama. */
  autoStartTriggered?: boolean;
}

/** The verdict on one field of the provider's form. "skipped" is no failure: the field was not looked at. */
export interface ConnectionStage {
  field: 'apiUrl' | 'apiKey' | 'model';
  status: 'pass' | 'fail' | 'skipped';
  detail?: string;
}

export interface EndpointProbe {
  url: string;
  ok: boolean;
  models?: string[];
  error?: string;
  /** Not for Ollama, which has no key. */
  failField?: 'apiUrl' | 'apiKey';
}

export interface ConnectionTestResult {
  ok: boolean;
  provider?: 'ollama' | 'api' | 'llamacpp';
  models?: string[];
  /** Only when there is more than one. */
  endpoints?: EndpointProbe[];
  error?: string;
  /** The llama.cpp router is loading a model. */
  loading?: boolean;
  /** Absent when the test itself broke, and for the extract step. */
  stages?: ConnectionStage[];
}
