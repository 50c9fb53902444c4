/* A release as one self-contained HTML text: the terms at the left, the form at the right, a sheet for each model. */
import type { ModelFields } from '../../../../common/releases/models';
import { MONTH_NAMES } from '../model-rules';
import { SIGNATURE_VIEW_BOX } from '../signature';
import { GUARDIAN_FOOTNOTE, RELEASE_CLAUSES, RELEASE_DEFINITIONS, RELEASE_TITLE } from './legal-text';
import { PREVIEW_STYLESHEET, RELEASE_STYLESHEET } from './stylesheet';

export interface ReleaseCreatorFields {
  fullLegalName: string;
  email: string;
  versionMarker: string;
  signaturePath: string;
}

export interface ReleaseShootFields {
  purpose: string;
  shootDate: string;
  shootCountry: string;
  shootStateProvince: string;
}

interface ReleaseModelFields
  extends Omit<ModelFields, 'genderOther' | 'profileImage' | 'guardianEnabled' | 'guardianRelationship'> {
  profileImageDataUri: string;
}

interface ReleaseDocumentInput {
  creator: ReleaseCreatorFields;
  shoot: ReleaseShootFields;
  models: readonly ReleaseModelFields[];
  dateSigned: string;
  /** Nobody's signature is printed. */
  specimen?: boolean;
}

export function renderReleaseHtml(input: ReleaseDocumentInput): string {
  const sheets = input.models.map(
    (model) => `<div class="page">${renderLegalColumn(input)}${renderFormColumn(input, model)}</div>`,
  );
  return `<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>${escapeHtml(RELEASE_TITLE)}</title>
<style>${RELEASE_STYLESHEET}</style></head>
<body>${sheets.join('\n')}</body></html>`;
}

/** For the screen only; what is written never carries it. */
export function wrapForPreview(html: string): string {
  return html.replace('</head>', `<style>${PREVIEW_STYLESHEET}</style></head>`);
}

function escapeHtml(value: string): string {
  return value
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&#39;');
}

/** What is no date stands whole in the month's box. */
export function splitReleaseDate(text: string): { month: string; day: string; year: string } {
  const [, year = '', number, day] = /^(\d{4})-(\d{2})-(\d{2})/.exec(text.trim()) ?? [];
  const month = MONTH_NAMES[Number(number) - 1];
  return month ? { month, day: String(Number(day)), year } : { month: text, day: '', year: '' };
}

function renderLegalColumn({ creator, dateSigned, specimen }: ReleaseDocumentInput): string {
  const definitions = RELEASE_DEFINITIONS.map(
    ({ term, meaning }) => `“${text('b', term)}” ${escapeHtml(meaning)}`,
  );
  return `<div class="colL">${[
    text('h1', RELEASE_TITLE),
    ...RELEASE_CLAUSES.map((clause) => text('p', clause, 'clause')),
    `<p class="clause"><b>Definitions:</b> ${definitions.join(' ')}</p>`,
    SPACER,
    '<hr>',
    `<p class="creator">${text('b', creator.fullLegalName)} — Creator and data controller</p>`,
    text('p', creator.email, 'creator'),
    text('p', `${RELEASE_TITLE}-English-${creator.versionMarker}`, 'small'),
    signatureBlock(label('Signature of Creator'), specimen ? '' : creator.signaturePath, dateSigned),
  ].join('')}</div>`;
}

function renderFormColumn(input: ReleaseDocumentInput, model: ReleaseModelFields): string {
  const { creator, shoot, dateSigned, specimen } = input;
  return `<div class="colR">${[
    renderReferenceBox(model.profileImageDataUri),
    text('h2', 'Creator / Shoot Information'),
    row(field('Full Legal Name', creator.fullLegalName, '(print)')),
    dateRow('Shoot Date', shoot.shootDate),
    row(field('Shoot Country', shoot.shootCountry), field('Shoot State/Province', shoot.shootStateProvince)),
    row(field('Shoot Description/Ref.', shoot.purpose, '(if applicable)')),
    text('h2', 'Model Information'),
    row(field('Full Legal Name', model.fullLegalName, '(print)')),
    dateRow('Date of Birth', model.dateOfBirth),
    text('h2', 'Model (or Guardian*) Contact Information'),
    row(field('Residence Address', model.address)),
    row(field('Town/City', model.town), field('State/Province', model.stateProvince)),
    row(field('Country', model.country), field('Zip/Postal Code', model.zip)),
    row(field('Phone', model.phone)),
    row(field('Email', model.email)),
    text('p', GUARDIAN_FOOTNOTE, 'small footnote'),
    row(field('Guardian Full Legal Name', model.guardianName)),
    text('h3', 'Voluntary information to be completed by Model:'),
    text('p', 'Descriptive text, including to help customers search for content.', 'small subline'),
    row(field('Sex / Gender identity', model.gender)),
    row(field('Race / Ethnicity', model.ethnicities.join(', '))),
    row(
      field(
        'Additional descriptive text',
        model.additionalDescriptiveText,
        '(e.g. health conditions, sexuality)',
      ),
    ),
    SPACER,
    signatureBlock(
      label('Signature of Model', '(or Guardian*)'),
      specimen ? '' : model.signaturePath,
      dateSigned,
    ),
  ].join('')}</div>`;
}

const SPACER = '<div class="spacer"></div>';
const PAPER_CLIP =
  '<svg class="clip" width="14" height="28" viewBox="0 0 14 28"><path d="M12 8v13a5 5 0 0 1-10 0V5.5a3.5 3.5 0 0 1 7 0V20a2 2 0 0 1-4 0V8"/></svg>';
const PORTRAIT_CARD =
  '<svg width="40" height="50" viewBox="0 0 40 50"><rect x="1" y="1" width="38" height="48" rx="4"/><circle cx="20" cy="19" r="7"/><path d="M8 41a12 11 0 0 1 24 0"/></svg>';

function renderReferenceBox(portrait: string): string {
  const content = portrait
    ? [
        `<img class="portrait" alt="" src="${escapeHtml(portrait)}">`,
        text('p', 'Visual Reference of Model', 'small'),
      ]
    : [
        PORTRAIT_CARD,
        text('b', 'Attach Visual Reference of Model here:'),
        text('p', '(Aligned to top right-hand corner if larger than box.)', 'aligned'),
        text(
          'p',
          'This can be a portrait, screenshot, copied image, or any other reference that shows the model’s face clearly.',
        ),
      ];
  return `<div class="reference">${PAPER_CLIP}${content.join('')}</div>`;
}

function signatureBlock(labelMarkup: string, path: string, dateSigned: string): string {
  const drawing = path && `<svg viewBox="${SIGNATURE_VIEW_BOX}"><path d="${escapeHtml(path)}"/></svg>`;
  const line = row(labelMarkup, `<span class="value signature">${drawing}</span>`);
  return `<div class="signed">${line}${dateRow('Date Signed', dateSigned)}</div>`;
}

function dateRow(name: string, date: string): string {
  const { month, day, year } = splitReleaseDate(date);
  return row(
    text('span', `${name}: Month`, 'label'),
    ruledLine(month, 'value month'),
    text('span', 'Day', 'label'),
    ruledLine(day, 'value day'),
    text('span', 'Year', 'label'),
    ruledLine(year, 'value year'),
  );
}

const row = (...cells: string[]) => `<div class="row">${cells.join('')}</div>`;

const field = (name: string, value: string, note?: string) => label(name, note) + ruledLine(value);

const label = (name: string, note?: string) =>
  `<span class="label">${escapeHtml(name)}${note ? ` ${text('span', note, 'note')}` : ''}:</span>`;

/** An empty line would lose its height. */
const ruledLine = (value: string, className = 'value') =>
  text('span', value.trim() ? value : '\u00a0', className);

function text(tag: string, content: string, className?: string): string {
  return `<${tag}${className ? ` class="${className}"` : ''}>${escapeHtml(content)}</${tag}>`;
}
