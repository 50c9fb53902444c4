import type { LlamacppModel, LlamacppStatus } from '../../../../common/ai/llamacpp';

export interface ModelCount {
  count: number;
  visionRestricted: boolean;
}

export function visionModelsOnly(models: readonly LlamacppModel[], restricted: boolean): LlamacppModel[] {
  return models.filter(({ vision }) => vision || !restricted);
}

export function countSelectableModels(models: readonly LlamacppModel[], restricted: boolean): ModelCount {
  return { count: visionModelsOnly(models, restricted).length, visionRestricted: restricted };
}

export function entryOrFirst(models: readonly LlamacppModel[], id: string): LlamacppModel | undefined {
  return models.find((entry) => entry.id === id) ?? models[0];
}

export function exceedsVram(status: LlamacppStatus | null, entry: LlamacppModel | undefined): boolean {
  return status?.totalVramMiB != null && entry !== undefined && entry.vramMiB > status.totalVramMiB;
}

/** "b1234 · CUDA", or nothing while no runtime is installed. */
export function installedRuntimeName(status: LlamacppStatus | null): string | undefined {
  return status?.runtimeInstalled ? `${status.tag} · ${status.backend ?? 'CPU'}` : undefined;
}
