/* What a content type means at the portal. Both paths read it here, so that what one sets is what the other checks. */

export type AdobeContentType = 'ai' | 'editorial' | 'illustration' | 'none';

export const ADOBE_FILE_TYPE_ILLUSTRATIONS = 2;

export interface AdobeContentTypeFlags {
  isGenTech: boolean;
  isGenTechPropertyRelease: boolean;
  isIllustrative: boolean;
  /** Absent unless it is to be set: any value would replace a photo's or a video's own file type. */
  contentType?: typeof ADOBE_FILE_TYPE_ILLUSTRATIONS;
}

type AdobeContentTypeAssertion =
  'ai-checked' | 'editorial-checked' | 'file-type-illustrations' | 'no-ai-flag';

export function toAdobeContentType(text: string): AdobeContentType {
  return text === 'ai' || text === 'editorial' || text === 'illustration' ? text : 'none';
}

/** For video the portal offers the AI marks, and no other. */
export function resolveAdobeContentTypeFlags(
  type: AdobeContentType,
  hasVideo: boolean,
): AdobeContentTypeFlags {
  return {
    isGenTech: type === 'ai',
    isGenTechPropertyRelease: type === 'ai',
    isIllustrative: type === 'editorial' && !hasVideo,
    ...(type === 'illustration' && !hasVideo && { contentType: ADOBE_FILE_TYPE_ILLUSTRATIONS }),
  };
}

export function resolveAdobeContentTypeAssertion(
  type: AdobeContentType,
  hasVideo: boolean,
): AdobeContentTypeAssertion {
  const flags = resolveAdobeContentTypeFlags(type, hasVideo);
  if (flags.isGenTech) return 'ai-checked';
  if (flags.isIllustrative) return 'editorial-checked';
  return flags.contentType ? 'file-type-illustrations' : 'no-ai-flag';
}
