/** Installing and removing. Few runs need it, so the routes load it at first use. */
export { isBeingWritten, type ReportProgress } from './fetching';
export { downloadLlamacppEntry, removeLlamacppModels } from './model-download';
export { provisionLlamacppRuntime, removeLlamacppRuntime } from './provision';
