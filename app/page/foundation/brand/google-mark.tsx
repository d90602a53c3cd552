/** Google's mark, in the colours that its sign-in button must show. */
export function GoogleMark() {
  return (
    <svg width={18} height={18} viewBox="0 0 48 48" aria-hidden className="shrink-0">
      <path
        fill="#4285f4"
        d="M45 24.5c0-1.6-.1-2.8-.4-4H24v7.5h12.1c-.2 2-1.6 5-4.6 7l7.2 5.6c4.2-4 6.3-9.6 6.3-16.1z"
      />
      <path
        fill="#34a853"
        d="M24 46c5.9 0 10.9-2 14.7-5.4L31.5 35c-2 1.4-4.4 2.2-7.5 2.2-5.8 0-10.7-3.8-12.4-9.1l-7.3 5.7C8 41.2 15.4 46 24 46z"
      />
      <path fill="#fbbc05" d="M11.6 28.1a13.4 13.4 0 0 1 0-8.4l-7.3-5.6a22 22 0 0 0 0 19.7z" />
      <path
        fill="#ea4335"
        d="M24 10.7c4 0 6.8 1.8 8.4 3.2l6.2-6C34.9 4.3 29.9 2 24 2 15.4 2 8 6.8 4.3 14.1l7.3 5.6c1.7-5.3 6.6-9 12.4-9z"
      />
    </svg>
  );
}
