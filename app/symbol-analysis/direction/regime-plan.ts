/*
 * Chooses which evidence groups the model should weigh most for a question at a given time of day.
 * The horizon and target select a profile from `regimeProfiles`, the time bucket then selects one
 * of its packs, and `optimizerStatus` tells the reader which of these steps succeeded. If no
 * profile fits the question, the general pack takes its place.
 */
import { readText } from '../../shared/value-readers';
import { contextGroups, generalPack, regimeProfiles, type ContextPack } from './regime-profiles';
import type { DirectionQuestion } from './types';

/** Allows for rounding in the 0.5% target, the only one with profiles. */
const TARGET_TOLERANCE = 0.001;

/**
 * Keeps the order of the pack, so the first group is the first priority.
 */
const rankGroups = ({ groups }: ContextPack) =>
  groups.map((group) => ({ group, description: contextGroups[group] }));

/** Returns the evidence that the model should prioritize at this time of day. */
export function planForRegime(
  timeBucket: unknown,
  { symbol, horizonMinutes, targetPercent }: DirectionQuestion,
) {
  // The keys of `regimes` are lower case, and 'unknown' matches none of them, so an empty bucket
  // leads to the fallback pack.
  const activeRegime = readText(timeBucket).trim().toLowerCase() || 'unknown';
  // A horizon of 5 gives `5m_0.5pct`, the form of the keys in `regimeProfiles`.
  const profileKey = `${horizonMinutes}m_0.5pct`;
  const profile =
    Math.abs(targetPercent - 0.5) <= TARGET_TOLERANCE ? regimeProfiles[profileKey] : undefined;
  // This also holds without a profile, because `undefined` differs from every symbol. Below this
  // block a profile is therefore certain.
  if (profile?.symbol !== symbol) {
    return {
      optimizerStatus: profile ? 'not_calibrated_for_symbol' : 'not_calibrated_for_profile',
      activeRegime,
      profileKey: null,
      selectedContextPack: generalPack,
      groupPriority: rankGroups(generalPack),
      usageRule:
        'No historical regime optimizer is calibrated for this horizon/target; use the generic edge-signal checks and keep no_edge easy to choose.',
    };
  }
  const regimePack = profile.regimes[activeRegime];
  const selectedContextPack = regimePack ?? profile.fallback;
  return {
    optimizerStatus: regimePack ? 'matched_regime' : 'fallback_profile_pack',
    activeRegime,
    profileKey,
    source: profile.source,
    selectedContextPack,
    groupPriority: rankGroups(selectedContextPack),
    usageRule:
      'Use the selected context groups as a soft priority map, then let the broader fresh tape confirm, contradict, or complete the read; keep no_edge available when evidence is genuinely mixed.',
  };
}
