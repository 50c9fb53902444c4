/** Class names, written out because the style sheet holds only those that it finds in the code. */
export interface AgencyColors {
  dot: string;
  border: string;
  tint: string;
  name: string;
}

const colors = (dot: string, border: string, tint: string, name: string): AgencyColors => ({
  dot,
  border,
  tint,
  name,
});

// biome-ignore format: a table
export const AGENCY_COLORS = {
  ai: colors('bg-purple-500', 'border-l-purple-500', 'bg-purple-500/4', 'text-purple-700 dark:text-purple-400'),
  adobe: colors('bg-blue-500', 'border-l-blue-500', 'bg-blue-500/4', 'text-blue-700 dark:text-blue-400'),
  shutterstock: colors('bg-red-500', 'border-l-red-500', 'bg-red-500/4', 'text-red-700 dark:text-[#ff7476]'),
  getty: colors('bg-emerald-500', 'border-l-emerald-500', 'bg-emerald-500/4', 'text-emerald-800 dark:text-emerald-400'),
  pond5: colors('bg-orange-500', 'border-l-orange-500', 'bg-orange-500/4', 'text-orange-800 dark:text-orange-400'),
  dreamstime: colors('bg-teal-500', 'border-l-teal-500', 'bg-teal-500/4', 'text-teal-800 dark:text-teal-400'),
  depositphotos: colors('bg-indigo-500', 'border-l-indigo-500', 'bg-indigo-500/4', 'text-indigo-700 dark:text-indigo-400'),
  storyblocks: colors('bg-lime-500', 'border-l-lime-500', 'bg-lime-500/4', 'text-lime-800 dark:text-lime-400'),
  '123rf': colors('bg-pink-500', 'border-l-pink-500', 'bg-pink-500/4', 'text-pink-700 dark:text-pink-400'),
  vecteezy: colors('bg-yellow-500', 'border-l-yellow-500', 'bg-yellow-500/4', 'text-yellow-800 dark:text-yellow-400'),
  yayimages: colors('bg-slate-400', 'border-l-slate-400', 'bg-slate-400/4', 'text-slate-700 dark:text-slate-300'),
};

/** The user's own servers never take an agency's colour. */
export const FTP_DESTINATION_COLORS = colors(
  'bg-slate-500',
  'border-l-slate-500',
  'bg-slate-500/4',
  'text-slate-700 dark:text-slate-300',
);
