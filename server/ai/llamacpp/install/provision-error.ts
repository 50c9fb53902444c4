import type { ProvisionReason } from '../../../../common/ai/llamacpp';

/** Why the runtime or a model could not be installed. */
export class LlamacppProvisionError extends Error {
  constructor(
    readonly reason: ProvisionReason,
    message: string,
  ) {
    super(message);
    this.name = 'LlamacppProvisionError';
  }
}
