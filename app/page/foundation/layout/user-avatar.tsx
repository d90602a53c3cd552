/*
 * Draws a round avatar from a picture, and switches to initials when there is no picture or it
 * fails to load.
 */
import { useState } from 'react';

export interface UserNames {
  displayName: string | null;
  email: string | null;
}

export function initialsOf({ displayName, email }: UserNames): string {
  // A null or blank name gives an empty list, since the filter drops the empty string that
  // splitting leaves.
  const words = displayName?.trim().split(/\s+/).filter(Boolean) ?? [];
  const [first = ''] = words;
  // Splits by code point, so that no emoji is cut in half.
  const letters = (word: string, count: number) => [...word].slice(0, count).join('');
  // Takes the first and last words: `Red Green Blue` gives `RB`, while `Red` alone gives `RE`.
  const initials =
    words.length > 1 ? letters(first, 1) + letters(words.at(-1) ?? '', 1) : letters(first, 2);
  // `||` rather than `??`, because missing initials are an empty string, not null.
  return (initials || letters(email ?? '', 1) || '?').toUpperCase();
}

interface UserAvatarProps {
  user: UserNames & { photoURL: string | null };
  /** Pixels. */
  size: number;
}

/** The user's picture, or their initials where there is none. */
export function UserAvatar({ user, size }: UserAvatarProps) {
  const [failed, setFailed] = useState(false);
  if (user.photoURL && !failed) {
    return (
      <img
        src={user.photoURL}
        alt=""
        width={size}
        height={size}
        referrerPolicy="no-referrer"
        onError={() => setFailed(true)}
        className="shrink-0 rounded-full"
      />
    );
  }
  return (
    <span
      aria-hidden
      style={{ width: size, height: size, fontSize: Math.round(size * 0.4) }}
      className="grid shrink-0 place-items-center rounded-full bg-accent/16 font-semibold text-accent"
    >
      {initialsOf(user)}
    </span>
  );
}
