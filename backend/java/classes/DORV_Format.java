// Date values in Java's patterns: Gregorian throughout, without a time zone, in the root locale.
package com.dorv.java_client.core.documents.data.dictionary;

import java.time.LocalDateTime;
import java.time.format.DateTimeFormatter;
import java.util.Locale;

public final class DORV_Format {
  private static final LocalDateTime DAY_ZERO = LocalDateTime.of(1582, 10, 14, 0, 0);

  // `value` counts seconds from day 0; its fraction is cut off.
  public static String toCustomDateString(double value, String pattern) {
    if (!Double.isFinite(value)) throw new IllegalArgumentException("The value is no date");
    return DAY_ZERO
        .plusSeconds((long) Math.floor(value))
        .format(DateTimeFormatter.ofPattern(pattern, Locale.ROOT));
  }
}
