/* The file comes as a data URI, so that an import also works from a browser on another machine. */
import Router from '@koa/router';
import type { ReleaseRefusal } from '../../../common/releases/generation';
import { importSizeError } from '../../../common/releases/models';
import { isReleaseDate } from '../../../common/releases/release-date';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import { type ImportedRelease, importRelease } from '../../services/releases/library-files';
import { absentFolderRefusal, NOT_A_SHOOT_DATE } from '../../services/releases/refusals';
import { forModel, LIBRARY, refuse } from './for-model';

/**
 * The keys are in lower case because readImport lowers the type before it looks it up. A type that
 * is not listed here is refused.
 */
const EXTENSIONS = new Map([
  ['application/pdf', 'pdf'],
  ['image/jpeg', 'jpg'],
  ['image/png', 'png'],
]);

export const modelReleaseImportRoutes = new Router(LIBRARY);

modelReleaseImportRoutes.post(
  '/models/:id/releases/import',
  forModel((ctx, model) => {
    const request = readImport(bodyOf(ctx));
    if ('error' in request) return refuse(ctx, request);
    // The folder is checked only once the request itself is sound, and before importRelease is
    // given the bytes.
    const absent = absentFolderRefusal(model);
    if (absent) return refuse(ctx, absent);
    const result = importRelease(model, request.facts, request.bytes);
    if ('takenName' in result) return refuse(ctx, { error: 'filename-taken', fileName: result.takenName });
    ctx.body = result;
  }),
);

/**
 * Returns the first refusal it meets, or the facts together with the decoded bytes. The caller
 * tells the two apart by the error key, so a successful result must never carry one.
 */
function readImport(
  body: Record<string, unknown>,
): { facts: ImportedRelease; bytes: Buffer } | ReleaseRefusal {
  // No default: it is a statement about what a real person signed.
  if (typeof body.enhanced !== 'boolean') {
    return { error: "Say whether this document is Getty's enhanced release before importing it" };
  }
  const text = (name: string) => textOf(body[name]).trim();
  const [purpose, shootDate] = [text('purpose'), text('shootDate')];
  if (!purpose || !shootDate) return { error: 'A purpose and a shoot date are required' };
  if (!isReleaseDate(shootDate)) return { error: NOT_A_SHOOT_DATE };

  // The type must be followed directly by ;base64, so a URI with a further parameter does not
  // match, nor does data broken over several lines. Without a match the empty list leaves both
  // parts undefined, and one check covers all of it. "data:Application/PDF;base64,JVBE" gives
  // "Application/PDF", which is found as pdf.
  const [, type, data] = /^data:([^;\r\n]+);base64,(.+)$/i.exec(textOf(body.dataUri)) ?? [];
  if (!type || !data) return { error: 'Expected a base64 data URI for a PDF, JPG or PNG' };
  const format = EXTENSIONS.get(type.toLowerCase());
  if (!format) return { error: 'Only PDF, JPG or PNG can be imported' };
  const bytes = Buffer.from(data, 'base64');
  // The limit applies to the decoded file, not to the text that was sent, which is about a third
  // longer: four characters carry three bytes.
  const error = importSizeError(bytes.length);
  if (error) return { error };

  const origin = body.enhanced ? 'imported-enhanced' : 'imported-standard';
  return {
    facts: {
      purpose,
      shootDate,
      shootCountry: text('shootCountry'),
      dateSigned: text('dateSigned'),
      format,
      origin,
    },
    bytes,
  };
}
