/* The agencies' CSV writers: each takes rows and gives the text of a whole file, without a byte-order mark. */

export { capAdobeTitle, isEditorialDescription, MAX_KEYWORDS } from './csv-primitives';
export { generate123rfCsv } from './formats/123rf';
export { generateAdobeCsv } from './formats/adobe';
export { generateDepositphotosCsv } from './formats/depositphotos';
export { generateDreamstimeImageCsv, generateDreamstimeVideoCsv } from './formats/dreamstime';
export { generatePond5Csv } from './formats/pond5';
export {
  generateShutterstockCsv,
  type ShutterstockCsvRow,
  shutterstockDescription,
} from './formats/shutterstock';
export { generateStoryblocksCsv } from './formats/storyblocks';
export { generateVecteezyCsv, isVecteezyEligibleFile } from './formats/vecteezy';
export { generateYayImagesCsv } from './formats/yayimages';
