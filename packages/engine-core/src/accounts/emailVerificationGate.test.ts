/*
 * Checks that a verification code may be typed only if it stands in a fetched mail or in the
 * user's own words, and that HTML mails are reduced to text in which such codes can be found. The
 * first group goes through the whole decision, including which reason a refusal gives. The second
 * feeds HTML through the conversion, and where codes matter on into the extraction.
 */
import { describe, expect, test } from 'vitest';
import { processorTime } from '../../../../tests/processorTime.ts';
import {
  evaluateVerificationCodeWrite,
  extractCandidateCodes,
  htmlToComparableText,
  MISMATCH_REASON,
  NO_EMAIL_REASON,
} from './emailVerificationGate.ts';

describe('writing a verification code', () => {
  // Only whole words are joined, so "123 456" yields 123456 but never 23456. The number of 13
  // digits is over the limit of 12, and 77 is under the minimum of 4.
  const mail = 'Welcome\nYour code is QK7-41B. Or use 123 456, not 9876543210123 and not 77.';

  test.each(['QK741B', 'qk7-41b', ' QK7 41B ', '123456', '123-456'])('%j stands in the mail', value => {
    expect(evaluateVerificationCodeWrite({ value, fetchedEmailTexts: ['Hello', mail] })).toEqual({
      allowed: true,
    });
  });

  // "QK7.41B" fails because only blanks and hyphens are removed from the value, while a dot splits
  // the mail's text. An empty value never matches, since no candidate is shorter than four
  // characters.
  test.each(['QK741', 'QK741BX', '23456', '9876543210123', '77', 'QK7.41B', '000000', ''])(
    '%j is made up',
    value => {
      expect(evaluateVerificationCodeWrite({ value, fetchedEmailTexts: [mail] })).toEqual({
        allowed: false,
        reason: MISMATCH_REASON,
      });
    },
  );

  test('before any mail was read only a code from the user passes', () => {
    // "55 12 90" joins to 551290. The refusal below still speaks of a missing mail, because the
    // reason depends on the fetched mails alone.
    const write = { fetchedEmailTexts: [], userTexts: ['the sms says 55 12 90'] };
    expect(evaluateVerificationCodeWrite({ ...write, value: '551290' })).toEqual({ allowed: true });
    expect(evaluateVerificationCodeWrite({ ...write, value: '551291' })).toEqual({
      allowed: false,
      reason: NO_EMAIL_REASON,
    });
  });
});

describe('the text of an HTML mail', () => {
  // Tags turn into blanks, or "48213" and "valid" would run together into one word. A number
  // beyond the last Unicode code point becomes a blank too, where String.fromCodePoint would
  // throw.
  test.each([
    ['beside other text', '<td>Code:<b>48213</b>valid for 5 minutes</td>', '48213'],
    ['in character references', 'Code: &#52;&#x38;&#x32;13', '48213'],
    ['after an impossible character', 'Code:&#99999999999;48213', '48213'],
  ])('holds a code %s', (_, html, code) => {
    expect(extractCandidateCodes(htmlToComparableText(html))).toContain(code);
  });

  test('has nothing of styles and scripts, which are full of look-alikes of codes', () => {
    // The "<" after 1 survives because a tag may not contain another "<". The last script is never
    // closed, so it swallows 778899 up to the end.
    const html = '1 < 2<STYLE type="a">p{color:#112233}</style><script>n=445566</script >&amp;<script>778899';
    expect(htmlToComparableText(html).trim().split(/\s+/)).toEqual(['1', '<', '2', '&']);
    expect(htmlToComparableText(undefined)).toBe('');
  });

  test('is found fast in a mail that is built to be slow', () => {
    const time = processorTime(() => {
      // Each piece starts something that it never finishes, or is nothing but separators. A
      // pattern that rescanned the rest from every start would take quadratic time on 100,000
      // repeats. The limit covers all six texts together.
      for (const piece of ['<script>', '<script ', '<', '</script', '&#1', '- ']) {
        extractCandidateCodes(htmlToComparableText(piece.repeat(100_000)));
      }
    });
    expect(time).toBeLessThan(2000);
  });
});
