interface PendingSave {
  /** True once a save that began later has been written. */
  isOvertaken: () => boolean;
  markWritten: () => void;
}

/**
 * Orders the user's saves by when they began, not by when they end: a slow connection test must not
 * undo a choice that was made while it ran. Returns the function that begins a save.
 */
export function createSaveOrder(): () => PendingSave {
  let lastBegun = 0;
  let lastWritten = 0;
  return () => {
    const turn = (lastBegun += 1);
    return {
      isOvertaken: () => lastWritten > turn,
      markWritten: () => void (lastWritten = turn),
    };
  };
}
