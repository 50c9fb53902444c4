// Gathered here so that the whole language arrives in one request.
export const TABLE_FILES = import.meta.glob('./*.json', { eager: true, import: 'default' });
