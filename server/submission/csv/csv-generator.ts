/** The agencies' CSV writers: each takes rows and gives the text of a whole file, without a byte-order mark. */

export { capAdobeTitle, isEditorialDescription, MAX_KEYWORDS } from './csv-primitives';
export { generate123rfCsv, type Rf123CsvRow } from './formats/123rf';
export {
  type AdobeCsvRow,
  generateAdobeCsv,
  generateAdobeCsvFromQueue,
  type QueueCsvRow,
} from './formats/adobe';
export {
  type DepositphotosCsvRow,
  generateDepositphotosCsv,
} from './formats/depositphotos';
export {
  type DreamstimeCsvRow,
  generateDreamstimeImageCsv,
  generateDreamstimeVideoCsv,
} from './formats/dreamstime';
export { generatePond5Csv, type Pond5CsvRow } from './formats/pond5';
export { generateShutterstockCsv, type ShutterstockCsvRow } from './formats/shutterstock';
export { generateStoryblocksCsv, type StoryblocksCsvRow } from './formats/storyblocks';
export { generateVecteezyCsv, isVecteezyEligibleFile, type VecteezyCsvRow } from './formats/vecteezy';
export { generateYayImagesCsv, type YayImagesCsvRow } from './formats/yayimages';
