import { describe, expect, test } from 'vitest';
import { folderProcessingMarkers, isFolderSubmitting } from './processing-marks';

describe('processing markers', () => {
  const markers = new Set(['d:/photos/beach/.submission', 'd:/other/a.jpg']);

  test('tell submission work from AI work below a folder', () => {
    expect(folderProcessingMarkers('D:\\Photos', markers)).toEqual({ ai: false, submission: true });
    expect(folderProcessingMarkers('D:\\Other', markers)).toEqual({ ai: true, submission: false });
    expect(folderProcessingMarkers('D:\\Pho', markers)).toEqual({ ai: false, submission: false });
  });

  test('a closed folder carries the mark of a folder in it, an open one only its own', () => {
    expect(isFolderSubmitting('D:\\Photos', markers, new Set())).toBe(true);
    expect(isFolderSubmitting('D:\\Photos', markers, new Set(['D:\\Photos']))).toBe(false);
    expect(isFolderSubmitting('D:\\Photos\\Beach', markers, new Set(['D:\\Photos\\Beach']))).toBe(true);
  });
});
