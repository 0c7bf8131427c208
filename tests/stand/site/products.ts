/**
 * Holds the shop's whole catalogue as constant data and offers the ways to read it: by slug, by
 * search words and category, and with prices as text. The array is the single source; the slug
 * index is built from it once, when the module loads, and the search walks it afresh on each call.
 * Lookup and search hand out the same product objects, not copies, so a change to one would show
 * for every later visitor until the process ends.
 */
export interface Review {
  author: string;
  stars: number;
  text: string;
}

/**
 * One entry of the catalogue. The compiler checks its shape only; unique slugs and prices in whole
 * cents are up to whoever adds an entry.
 */
export interface Product {
  /**
   * The key for productOf, so it must be unique: with a duplicate the index would keep the later
   * product, while a search would still list both.
   */
  slug: string;
  name: string;
  /** In cents. */
  price: number;
  /**
   * One of the names in CATEGORIES, so a misspelt category fails the type check. The constant may
   * stand further down, because only its type is used here.
   */
  category: (typeof CATEGORIES)[number];
  about: string;
  /**
   * Not part of the searched text: "dimmable" stands only among the lamp's facts, so searching for
   * it finds nothing.
   */
  facts: string[];
  /**
   * Left out means that the product can be had. The search does not look at it, so a product that
   * is sold out still turns up among the results.
   */
  soldOut?: boolean;
  /**
   * May be empty, as for the linen throw, so code that averages the stars has to deal with a count
   * of zero.
   */
  reviews: Review[];
  /** The tint behind the picture. */
  tint: string;
  /** The picture: shapes on a square of 200 by 200. */
  picture: string;
}

/**
 * Without "as const" the type would widen to string[], and Product would accept any text as its
 * category. A new category is added here first, then used in a product.
 */
export const CATEGORIES = ['Kitchen', 'Living room', 'Desk'] as const;

/**
 * Keeps the entries below short. It has to stand above PRODUCTS, which calls it while the module
 * loads.
 */
const review = (author: string, stars: number, text: string): Review => ({ author, stars, text });

/**
 * The order here is the order of search results, since filtering keeps it. "readonly" stops
 * callers from adding, removing or sorting entries as far as the compiler can see; the fields of a
 * product stay writable.
 */
export const PRODUCTS: readonly Product[] = [
  {
    slug: 'stoneware-mug',
    name: 'Stoneware mug',
    price: 1800,
    category: 'Kitchen',
    about: 'Thrown by hand, glazed in river green. It keeps a large coffee warm for a chapter and a half.',
    facts: ['350 ml', 'Dishwasher safe', 'Made in small batches'],
    reviews: [
      review('Jonas', 5, 'The handle fits three fingers. Finally.'),
      review('Priya', 4, 'Slightly smaller than I thought, still my favourite.'),
      review('Elena', 5, 'Bought one, came back for three more.'),
    ],
    tint: '#dfe8df',
    picture:
      '<path d="M138 82h14a20 20 0 0 1 0 46h-14" fill="none" stroke="#3f6f5e" stroke-width="11"/><path d="M52 66h88v62a26 26 0 0 1-26 26H78a26 26 0 0 1-26-26z" fill="#4d8170"/><path d="M52 66h88v20c-20 12-30-6-46 3s-28 6-42-3z" fill="#e9e3d3"/><path d="M82 50c-6-8 6-12 0-20m24 20c-6-8 6-12 0-20" fill="none" stroke="#a9b8ad" stroke-width="4" stroke-linecap="round"/>',
  },
  {
    slug: 'enamel-teapot',
    name: 'Enamel teapot',
    price: 4200,
    category: 'Kitchen',
    about: 'A light pot for four cups, with a lid that stays on while you pour the last one.',
    facts: ['1.1 litres', 'For every hob', 'Removable sieve'],
    reviews: [
      review('Tom', 5, 'Pours without a drip.'),
      review('Aiko', 4, 'The lid knob gets hot, the rest is perfect.'),
    ],
    tint: '#f3e3d3',
    picture:
      '<path d="M62 104C40 100 44 78 28 74" fill="none" stroke="#c8553d" stroke-width="13" stroke-linecap="round"/><path d="M140 84c34-8 34 46 0 44" fill="none" stroke="#2d3a36" stroke-width="9"/><path d="M56 92a46 40 0 0 1 92 0v34a30 26 0 0 1-30 26H86a30 26 0 0 1-30-26z" fill="#c8553d"/><path d="M66 78a36 20 0 0 1 72 0z" fill="#dc6f57"/><circle cx="102" cy="54" r="8" fill="#2d3a36"/>',
  },
  {
    slug: 'olive-board',
    name: 'Olive wood board',
    price: 3400,
    category: 'Kitchen',
    about:
      'Cut from one piece, oiled twice. Every board has its own grain, so yours will differ from the picture.',
    facts: ['38 × 20 cm', 'Food-safe oil', 'Wipe clean'],
    reviews: [review('Marta', 5, 'Too pretty for onions. I use it for onions.')],
    tint: '#efe6d2',
    picture:
      '<path d="M66 60h68a16 16 0 0 1 16 16v70a16 16 0 0 1-16 16H66a16 16 0 0 1-16-16V76a16 16 0 0 1 16-16z" fill="#b98a55"/><path d="M88 60c0-16 4-34 12-34s12 18 12 34z" fill="#b98a55"/><circle cx="100" cy="42" r="5" fill="#efe6d2"/><path d="M62 82c30-12 46 14 76 0M60 108c34-14 44 16 80 2M62 134c26-10 50 12 76 0" fill="none" stroke="#96693a" stroke-width="3"/>',
  },
  {
    slug: 'beeswax-candle',
    name: 'Beeswax candle',
    price: 1450,
    category: 'Living room',
    about: 'Pure beeswax from two valleys, a cotton wick, and forty evenings of light.',
    facts: ['Burns for 40 hours', 'No added scent', 'Glass can be refilled'],
    reviews: [
      review('Noor', 5, 'Smells of honey, softly.'),
      review('Ben', 3, 'Nice, but the wick needs trimming often.'),
    ],
    tint: '#f6ead0',
    picture:
      '<path d="M100 30c14 18 14 30 0 36-14-6-14-18 0-36z" fill="#e8a33d"/><path d="M100 62v16" stroke="#4a3b28" stroke-width="4"/><rect x="66" y="76" width="68" height="82" rx="10" fill="#e6c274"/><rect x="66" y="112" width="68" height="28" fill="#fbf6ea"/><path d="M78 122h44M84 130h32" stroke="#b98a55" stroke-width="3"/>',
  },
  {
    slug: 'linen-throw',
    name: 'Washed linen throw',
    price: 7900,
    category: 'Living room',
    about: 'Heavy enough for an open window, light enough for a sofa nap. It gets softer with every wash.',
    facts: ['130 × 180 cm', '100 % linen', 'Machine wash at 40 °C'],
    reviews: [],
    tint: '#e3e6ea',
    picture:
      '<path d="M40 62q60-22 120 0v72q-60-22-120 0z" fill="#8fa3b3"/><path d="M40 82q60-22 120 0M40 114q60-22 120 0" fill="none" stroke="#e9eef1" stroke-width="5"/><path d="M46 134v18m14-22v18m14-21v18m14-19v18m14-18v18m14-17v18m14-15v18m14-13v18" stroke="#8fa3b3" stroke-width="4"/>',
  },
  {
    slug: 'wool-cushion',
    name: 'Wool cushion',
    price: 3800,
    category: 'Living room',
    about: 'Woven from undyed wool, with a filling that springs back after the longest film.',
    facts: ['45 × 45 cm', 'Cover comes off', 'Filling included'],
    reviews: [review('Sofia', 4, 'Firm at first, good after a week.')],
    tint: '#eee2dc',
    picture:
      '<path d="M48 52q52 14 104 0-12 48 0 98-52-14-104 0 12-50 0-98z" fill="#d9c3b3"/><path d="M70 62v76m20-73v70m20-70v70m20-73v76" stroke="#a8765c" stroke-width="5" stroke-dasharray="9 7"/>',
  },
  {
    slug: 'fern-pot',
    name: 'Fern in a clay pot',
    price: 2600,
    category: 'Living room',
    about: 'A patient fern that forgives a forgotten week. It arrives in a pot that breathes.',
    facts: ['About 35 cm tall', 'Half shade', 'Water once a week'],
    reviews: [
      review('Luca', 5, 'Survived my holidays.'),
      review('Hanna', 5, 'Well packed, not one leaf broken.'),
    ],
    tint: '#dde9dc',
    picture:
      '<g fill="none" stroke="#3f7a55" stroke-width="8" stroke-linecap="round"><path d="M100 112C96 70 70 50 46 56"/><path d="M100 112c4-42 30-62 54-56"/><path d="M100 112c-2-50-12-66-24-80"/><path d="M100 112c2-50 12-66 24-80"/><path d="M100 112C80 86 56 84 40 94"/><path d="M100 112c20-26 44-28 60-18"/></g><path d="M64 112h72l-10 50H74z" fill="#bf6b4a"/><rect x="58" y="104" width="84" height="16" rx="4" fill="#d07f5d"/>',
  },
  {
    slug: 'ceramic-vase',
    name: 'Speckled vase',
    price: 4800,
    category: 'Living room',
    about: 'Made for one branch, not for a bouquet. The speckles are iron from the clay itself.',
    facts: ['24 cm tall', 'Watertight', 'Signed underneath'],
    soldOut: true,
    reviews: [review('Iris', 5, 'Even the empty vase looks finished.')],
    tint: '#ece8e1',
    picture:
      '<path d="M112 60c10-24 24-26 30-44" fill="none" stroke="#6d7f5f" stroke-width="5"/><ellipse cx="136" cy="34" rx="7" ry="12" fill="#8fa37c" transform="rotate(35 136 34)"/><path d="M86 58h28c-2 24 30 34 30 66 0 24-16 38-44 38s-44-14-44-38c0-32 32-42 30-66z" fill="#f7f3ea" stroke="#d8cfbf" stroke-width="3"/><g fill="#8a7a66"><circle cx="84" cy="110" r="2"/><circle cx="112" cy="98" r="2"/><circle cx="96" cy="132" r="3"/><circle cx="122" cy="126" r="2"/><circle cx="74" cy="134" r="2"/><circle cx="104" cy="150" r="2"/></g>',
  },
  {
    slug: 'brass-lamp',
    name: 'Brass reading lamp',
    price: 14500,
    category: 'Desk',
    about: 'One warm pool of light, aimed where you read. The joint stays where you leave it.',
    facts: ['Dimmable', '1.8 m of woven cable', 'Bulb included'],
    reviews: [
      review('Oskar', 5, 'The dimmer goes down to candlelight.'),
      review('Mei', 5, 'Heavy foot, does not tip.'),
      review('Paul', 4, 'Arrived with a fingerprint on it. A soft cloth helped.'),
      review('Ruth', 5, 'My evenings moved to this corner.'),
    ],
    tint: '#f4e8cf',
    picture:
      '<path d="M62 88l-34 62h92z" fill="#f9d98a" opacity=".55"/><path d="M128 154L142 74 88 58" fill="none" stroke="#b58a35" stroke-width="7" stroke-linejoin="round"/><path d="M94 42l10 28-62 26c-4-28 16-52 52-54z" fill="#c99b3f"/><circle cx="142" cy="74" r="7" fill="#8a6621"/><rect x="96" y="150" width="66" height="12" rx="6" fill="#8a6621"/>',
  },
  {
    slug: 'oak-stool',
    name: 'Oak stool',
    price: 12900,
    category: 'Desk',
    about: 'Three legs, because three legs never wobble. Glued, wedged, and ready for your grandchildren.',
    facts: ['45 cm high', 'Carries 140 kg', 'Solid oak'],
    reviews: [review('Karl', 5, 'Stands firm on my crooked floor.')],
    tint: '#ebe0cf',
    picture:
      '<path d="M66 82L48 162M134 82l18 80M100 86v72" stroke="#a9783f" stroke-width="11" stroke-linecap="round"/><path d="M58 128h84" stroke="#8f6230" stroke-width="6"/><ellipse cx="100" cy="74" rx="56" ry="17" fill="#c9985a"/><ellipse cx="100" cy="70" rx="56" ry="16" fill="#dcae70"/>',
  },
  {
    slug: 'wall-clock',
    name: 'Quiet wall clock',
    price: 6400,
    category: 'Desk',
    about: 'A clock without a tick, for rooms in which somebody thinks.',
    facts: ['30 cm across', 'Silent movement', 'One AA battery'],
    reviews: [review('Vera', 4, 'Truly silent. The hands are a little thin.')],
    tint: '#e1e7ec',
    picture:
      '<circle cx="100" cy="98" r="62" fill="#fbf9f4" stroke="#2f4858" stroke-width="9"/><g stroke="#2f4858" stroke-width="4"><path d="M100 46v10M100 140v10M48 98h10M142 98h10"/></g><path d="M100 98V64M100 98l24 14" stroke="#2f4858" stroke-width="6" stroke-linecap="round"/><circle cx="100" cy="98" r="6" fill="#c8553d"/>',
  },
  {
    slug: 'bound-notebook',
    name: 'Thread-bound notebook',
    price: 1200,
    category: 'Desk',
    about: 'Lies flat on every page, and the paper takes a fountain pen without complaint.',
    facts: ['160 pages, dotted', 'A5', 'Recycled cover'],
    reviews: [review('Dina', 5, 'On my ninth.'), review('Sam', 4, 'I wish it had a ribbon.')],
    tint: '#e6dfe8',
    picture:
      '<rect x="56" y="38" width="92" height="126" rx="7" fill="#6b5876"/><rect x="56" y="38" width="20" height="126" rx="6" fill="#4f4059"/><path d="M66 52v98" stroke="#e6dfe8" stroke-width="3" stroke-dasharray="8 8"/><rect x="90" y="62" width="44" height="26" rx="3" fill="#f2edf4"/><path d="M97 72h30M97 79h20" stroke="#6b5876" stroke-width="2.5"/>',
  },
];

/**
 * A snapshot of the array at load time: a product added later would be found by the search but not
 * by its slug.
 */
const bySlug = new Map(PRODUCTS.map(product => [product.slug, product]));

/**
 * The slug must match exactly, upper and lower case included. Because the index is a Map and not a
 * plain object, a slug from an address such as "constructor" gives undefined instead of an
 * inherited property.
 */
export const productOf = (slug: string): Product | undefined => bySlug.get(slug);

/**
 * Finds the products of a category that contain every word, in any order. "warm lamp" gives the
 * brass lamp alone: the mug's text has "warm" too, but no "lamp". With both arguments empty the
 * whole catalogue comes back, as a new array that the caller may sort.
 */
export function searchProducts(words: string, category: string): Product[] {
  // Splitting " Mug " yields an empty string on either side of "mug", which the filter drops. For
  // blank input no word is left, and "every" is true for an empty list, so the words then exclude
  // nothing.
  const wanted = words.toLowerCase().split(/\s+/).filter(Boolean);
  return PRODUCTS.filter(product => {
    // Words are looked for anywhere in this text, also inside longer ones: "stone" finds
    // "Stoneware mug". As the category is part of it, typing "desk" finds the desk products
    // without choosing a category. Both sides are in lower case, so the visitor's spelling does
    // not matter.
    const text = `${product.name} ${product.category} ${product.about}`.toLowerCase();
    // The category, unlike the words, is compared as it stands: "Desk" leaves four products,
    // "desk" or an unknown name leaves none, and an empty one skips the test.
    return (!category || product.category === category) && wanted.every(word => text.includes(word));
  });
}

/**
 * Built once and shared, as creating a formatter costs far more than using it. This locale puts
 * the sign in front and a point before the cents, the form that the browser tests compare with.
 */
const euro = new Intl.NumberFormat('en-IE', { style: 'currency', currency: 'EUR' });

/**
 * Sums should be done in cents and only the result passed in, since the division gives a
 * floating-point number meant for display: 1800 becomes 18 and then "€18.00".
 */
export const money = (cents: number): string => euro.format(cents / 100);
