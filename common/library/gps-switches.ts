/** The valid zoom levels of reverse geocoding, both included. */
export const GPS_ZOOM_MIN = 3;
export const GPS_ZOOM_MAX = 18;

/** Whether locations are derived from GPS in one folder: its own switch decides, else the global one. */
export function gpsEnabledForFolder(folderFlag: string | null | undefined, globalEnabled: boolean): boolean {
  const flag = folderFlag?.trim().toLowerCase();
  if (flag === 'true') return true;
  if (flag === 'false') return false;
  return globalEnabled;
}

/** The first valid zoom of folder and setting, else the fallback, so a bad hand edit never breaks detection. */
export function resolveZoom(
  folderZoom: string | null | undefined,
  storedZoom: string | null | undefined,
  fallback: number,
): number {
  return parseGpsZoom(folderZoom) ?? parseGpsZoom(storedZoom) ?? fallback;
}

/** Reads the leading whole number, so "6.5" counts as 6; undefined when it is none or out of range. */
export function parseGpsZoom(text: string | null | undefined): number | undefined {
  const zoom = Number.parseInt(text ?? '', 10);
  return zoom >= GPS_ZOOM_MIN && zoom <= GPS_ZOOM_MAX ? zoom : undefined;
}
