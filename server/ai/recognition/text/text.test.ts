import { describe, expect, it } from 'vitest';
import { extractKeywordsFromText } from './keyword-extractor';
import { clampKeywords, deduplicatePlurals, splitToSingleWords, trimToWordTarget } from './keywords';
import { isEmptyReply, parseLabeledLinesResponse, parseRecognitionResponse } from './parsing';
import { buildCategoryOnlyPrompt, buildExtractPrompt, buildSimplePrompt } from './prompts';

describe('prompts', () => {
  it('puts the context before a picture and glues it to a description', () => {
    expect(buildSimplePrompt('x', '')[0]?.text).toMatch(/^Describe this image\./);
    expect(buildSimplePrompt('x', 'Hints', { mediaType: 'video' })[0]?.text).toMatch(
      /^Hints\n\nDescribe this video\./,
    );
    expect(buildCategoryOnlyPrompt('A boat.', 'Hints')[0]?.text).toMatch(
      /\n {2}Image description:\nA boat\.Hints$/,
    );
  });

  it('asks for categories only when they are wanted', () => {
    const lines = (includeCategory: boolean) =>
      buildExtractPrompt('A boat.', '', { includeCategory, maxKeywords: 30 })[0]!.text.split('\n');
    expect(lines(true)[6]).toBe('  "keywords": ["keyword1", "keyword2", ..."keyword30",],');
    expect(lines(true)[25]).toBe('// "Food and Drink" - for all food, drinks, recipes');
    expect(lines(true)[42]).toBe('  Image description:');
    expect(lines(false)[6]).toMatch(/,\]$/);
    expect(lines(false).join()).not.toContain('Category');
  });
});

describe('labelled lines', () => {
  it.each([
    'Subject: Golden harbour\r\nDESCRIPTION: Boats.\r\nKEYWORDS: 1:Sunset, 2) sea, 3. sunset, 4 - 3d,',
    'Sure!\n**Subject:** Golden harbour\n**DESCRIPTION:** Boats.\n**KEYWORDS:** 1:sunset, 2:sea, 3:3d',
    '1. **Subject** (2 words): **Golden** harbour\n📝 _DESCRIPTION:_ [Boats.]\n3. KEYWORDS (all 3)：`sunset`、`sea`、`3d`',
    'The description and keywords:\nSubject: <about 12 words>\nKEYWORDS: 1:word, 2:word\nSubject: Golden harbour\nDESCRIPTION: Boats.\nKEYWORDS: sunset, sea, 3d.',
    '# Title: Stock photo metadata\n\n**Subject**\n\nGolden harbour\n\n### Description\r\nBoats.\n\n**Keywords (all 3)**\n1. sunset\n2. sea\n3. 3d',
    '# Title: Golden harbour\nSubject:\nDESCRIPTION: Boats.\nKEYWORDS: sunset, sea, 3d',
    `Title: Stock photo metadata\n- **subject**: **Golden harbour** \n## Description: Boats.\n> keywords: sunset, sea, 3d, ${'x'.repeat(51)}\nmore`,
  ])('reads %j', (reply) => {
    expect(parseLabeledLinesResponse(reply)).toEqual({
      title: 'Golden harbour',
      description: 'Boats.',
      keywords: ['sunset', 'sea', '3d'],
    });
  });

  it.each([
    'I see no boat. I could write:\n- **Subject**\n- **Description**\n- **Keywords**\n\nfor your photo.',
    'Oh dear!\n\nSubject\nI cannot say\n\nDescription\nNone\n\nKeywords\nThank you!',
  ])('takes no refusal for an answer: %j', (reply) => {
    expect(isEmptyReply(parseLabeledLinesResponse(reply))).toBe(true);
  });

  it.each<[string, string[]]>([
    ['\n1. sea\n2: "boat"\n**3.** top floor\n\nHope this helps!', ['sea', 'boat', 'top floor']],
    ['**\n\n- sea\n- boat\n- **Note:** these are all', ['sea', 'boat']],
    [' 1:sea,\r\n2:boat, 3:net\r\nCategory: Nature', ['sea', 'boat', 'net']],
    [' sea, boat,\n\nnet', ['sea', 'boat']],
    ['\nsea, boat\n---\nnet', ['sea', 'boat']],
    ['\nsea\nThese words are all about boats', ['sea']],
    ['\nsea, Our Lady & St. Philip Howard, net', ['sea', 'our lady & st. philip howard', 'net']],
    ['\nsea, net, boat. I hope that this helps, and sells', ['sea', 'net']],
    ['\nsea, net, boat (all in lower case)', ['sea', 'net']],
    ['\nsea, net, which suit the picture well', ['sea', 'net']],
    ['\n1. sea\n2. Our Lady & St. Philip Howard\n3. net', ['sea', 'our lady & st. philip howard', 'net']],
    [' view from the top floor, note: sea\nboat', ['view from the top floor', 'note: sea']],
    [' #sea #boat', ['sea', 'boat']],
    [' 1:sea 2:boat', ['sea', 'boat']],
    [' 1. sea 2. boat', ['sea', 'boat']],
    [' 1:sea\n2:boat', ['sea', 'boat']],
    [' sea | boat', ['sea', 'boat']],
    [" (1) 24-hour shop, (2) 'd.c.', (3) boat.", ['24-hour shop', 'd.c.', 'boat']],
    [' Here are 2 keywords:\n1. sea\n2. boat', ['sea', 'boat']],
    ['\nHere are 2 keywords:\n\n1. sea\n2. boat', ['sea', 'boat']],
    [' ["sea"; "boat"; boat; ...]', ['sea', 'boat']],
    [' None, as explained above', []],
    ["\nI'm sorry, no words", []],
  ])('reads the keywords of %j', (list, keywords) => {
    expect(parseLabeledLinesResponse(`KEYWORDS:${list}`).keywords).toEqual(keywords);
  });

  it.each<[string, string]>([
    [' "Golden" <3 harbour', 'Golden <3 harbour'],
    [' <Golden harbour>', 'Golden harbour'],
    ['\n\n- Golden harbour\nat dusk', 'Golden harbour'],
    ['\nDESCRIPTION: Boats.', ''],
    [' Golden harbour DESCRIPTION: Boats.', 'Golden harbour'],
    [' <a subject of about 12 words>', ''],
    [" I'm sorry, but I can't help with that.", ''],
    [' I cannot identify the people.', ''],
    [' As an AI, I see no picture.', ''],
    [' I apologize, but I see no picture.', ''],
    [' No image provided', ''],
    [' N/A', ''],
    [" I'm sorry card with roses", "I'm sorry card with roses"],
    [" I can't breathe banner in Paris", "I can't breathe banner in Paris"],
    [" Sorry, we're closed sign", "Sorry, we're closed sign"],
    [' None of the chairs is taken', 'None of the chairs is taken'],
    [' 黄昏时分港口中的渔船', '黄昏时分港口中的渔船'],
  ])('reads the title of %j', (text, title) => {
    expect(parseLabeledLinesResponse(`Subject:${text}`).title).toBe(title);
  });
});

describe('JSON', () => {
  it.each<[string, object]>([
    ['Here {it} is:\n```json\n{"subject":" A ","title":"B"}\n```\nBye }', { title: 'A' }],
    ['Well: {"title":"B","keywords":[" Sea","sea",7,""]} done', { title: 'B', keywords: ['sea'] }],
    ['{"Category":["nature","People","Arts"]}', { category: 'People' }],
    ['{"Category":null,"categories":["", " Arts","Arts"]}', { category: 'Arts', category2: 'Arts' }],
    ['{"category":"Food & Drink"}', {}],
    ['{"keywords":["sea","boat",],}', { keywords: ['sea', 'boat'] }],
    ['Here it is: {"title":"",\n"keywords":["sea"]}', { keywords: ['sea'] }],
    [
      '{"title":"A sign saying "Open" in a\ndog\\\'s \\"house\\"", "keywords": ["a "b"",\n"c"]}',
      { title: "A sign saying Open in a dog's house", keywords: ['a b', 'c'] },
    ],
    ['{"keywords":"1. sea, 2. boat"}', { keywords: ['sea', 'boat'] }],
    [`{"subject":"I'm sorry, I can't help","description":"about 20 words","keywords":["keyword1"]}`, {}],
    [
      '{"Title":"A","Description":"B","KEYWORDS":["sea"]}',
      { title: 'A', description: 'B', keywords: ['sea'] },
    ],
    ['{"result":{"subject":"A","Category":"People"}}', { title: 'A', category: 'People' }],
    ['42', {}],
  ])('reads %j', (reply, fields) => {
    expect(parseRecognitionResponse(reply)).toEqual({ title: '', description: '', keywords: [], ...fields });
  });

  it.each([
    'I cannot help.',
    'null',
    '{"keywords":["a"',
    '{"keywords":["fog""street lamp"]}',
    '{"keywords":["fog"\n"street lamp" "sea"]}',
  ])('refuses %j', (reply) => {
    expect(() => parseRecognitionResponse(reply)).toThrow();
  });
});

describe('keywords and lengths', () => {
  it('splits, drops plurals and fills only up to the minimum', () => {
    expect(
      splitToSingleWords([
        'The Golden retriever',
        'ox',
        'golden hour',
        "No man's land",
        'Radio (the [walkie-talkie)',
      ]),
    ).toEqual(['golden', 'retriever', 'hour', "no man's land", 'radio', 'walkie-talkie']);
    expect(deduplicatePlurals(['boats', 'gas', 'ga', 'boat', 'waves'])).toEqual([
      'boat',
      'gas',
      'ga',
      'waves',
    ]);
    expect(clampKeywords(['sea'], "The sea's 100 boats, boats and old nets", 3, 9)).toEqual([
      'sea',
      'boats',
      'old',
    ]);
    expect(clampKeywords(['a', 'b', 'c'], 'boats', 1, 2)).toEqual(['a', 'b']);
    expect(clampKeywords([], 'Boats at a cafe\u0301 in Zürich', 9, 9)).toEqual(['boats']);
    expect(clampKeywords(['a', 'b'], 'boats nets', 1, 5)).toEqual(['a', 'b']);
    const empty = 'No smoking sign, without people, cars or big dogs, at sea. No visible waves, just boats';
    expect(clampKeywords([], empty, 9, 9)).toEqual(['smoking', 'sign', 'sea', 'boats']);
  });

  it.each([
    ['One, two three four, five.', 3, 'One, two three four'],
    ['One two', 1, 'One two'],
    ['One two.', 2, 'One two.'],
    ['One, two.', Number.NaN, 'One, two.'],
    ['Hut at 2,500 m above St. Moritz, in fog', 3, 'Hut at 2,500 m above St. Moritz'],
    ['Sunset over Rio. Waves break', 2, 'Sunset over Rio'],
    ['Soup in a rustic, warm inn in Halesworth, Suffolk', 3, 'Soup in a rustic, warm inn in Halesworth'],
    ['Low tide on the Deben. In the foreground, boats', 6, 'Low tide on the Deben'],
  ])('trims %j to %d words', (text, target, trimmed) => {
    expect(trimToWordTarget(text, target)).toBe(trimmed);
  });

  it('draws the most frequent nouns and adjectives from a text', async () => {
    const text =
      'The image shows a calm beach. Two children see the boats, and a dog sleeps in a boat. The image has no text, logo or text.';
    expect(await extractKeywordsFromText(text, { max: 3, existing: ['Beach'] })).toEqual([
      'boat',
      'calm',
      'child',
    ]);
  });
});
