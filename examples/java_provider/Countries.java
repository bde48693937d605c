// The Java half of the example: the countries that Java knows, row by row.
import static java.nio.charset.StandardCharsets.UTF_8;

import java.util.Locale;

public final class Countries {
  private static final String[] CODES = Locale.getISOCountries();

  // The columns CODE and NAME in UTF-8, or null behind the last row.
  public static byte[][] row(int number) {
    if (number >= CODES.length) return null;
    String name = new Locale("", CODES[number]).getDisplayCountry(Locale.ENGLISH);
    return new byte[][] {CODES[number].getBytes(UTF_8), name.getBytes(UTF_8)};
  }
}
