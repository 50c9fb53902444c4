/**
 * Who may import whom. Each side lists its floors from the ground up. A room imports itself, the floors below
 * it and `common`: never a room on its own floor, never the other side. A file belongs to the longest name that
 * fits it; `folder/*` means the files directly in that folder.
 */
export const SIDES: Record<'common' | 'server' | 'page', string[][]> = {
  common: [['package.json', 'common']],
  server: [
    ['server/lib'],

    ...inside('server/services', [
      ['storage'],
      ['machine', 'remote'],
      ['sources'],
      ['reports'],
      ['status-controller'],
      ['media'],
      ['metadata'],
      ['library'],
      ['search', 'releases', 'schedule'],
      ['job-coordinator'],
    ]),

    ...inside('server/ai', [['core'], ['ollama', 'llamacpp'], ['providers'], ['recognition'], ['batch']]),

    ...inside('server/submission', [
      ['csv'],
      ['recorder'],
      ['transfer'],
      ['browser'],
      ['core'],
      ['checks'],
      ['destinations'],
      ['adobe', 'shutterstock', 'getty', 'depositphotos', 'pond5', 'dreamstime'],
      ['agencies'],
    ]),

    ['server/routes'],
    ['server/*'],
    ['desktop'],
  ],
  page: inside('src', [
    ['locales', 'styles', 'public'],
    ['lib'],
    ['processing'],
    ...inside('components', [
      ['ui'],
      ['common'],
      ['workspace/lists'],
      ['workspace/state'],
      ['workspace/folders'],
      ['ai'],
      ['deliveries'],
      ['shell'],
      ['submit'],
      ['schedule'],
      ['operate'],
      ['statuses'],
      ['workspace/grid'],
      ['workspace/toolbar'],
      ['workspace/files'],
      ['report'],
      ['editor'],
      ['search'],
      ['workspace/tree'],
      ['workspace/library'],
      ['releases'],
      ['settings'],
    ]),
    ['components/desktop', 'components/phone'],
    ['*'],
  ]),
};

function inside(folder: string, floors: string[][]): string[][] {
  return floors.map((rooms) => rooms.map((room) => `${folder}/${room}`));
}
